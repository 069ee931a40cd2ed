# Headers that TableGen makes for both dialects, and what compiles them.

set(qir qir/mlir)
set(zuna proprietary/backends/zuna/v3/dialect)

# One file holds all operations of a dialect. Nobody calls half of its functions: in sections of their
# own, the linker can leave them out.
set(options -ffunction-sections)
if(QUIREN_SANITIZE)
  list(APPEND options -fno-sanitize=all)  # they would triple the time that it takes
endif()
set_source_files_properties(${qir}/Ops.cpp ${zuna}/Ops.cpp PROPERTIES COMPILE_OPTIONS "${options}")

# The `qir` dialect has an operation for each kind of layer, so its source is made from their list.
set(source ${GENERATED}/${qir}/Ops.td)
file(MAKE_DIRECTORY ${GENERATED}/${qir})
add_custom_command(OUTPUT ${source}
  DEPENDS ${PROJECT_SOURCE_DIR}/${qir}/Ops.td.in ${PROJECT_SOURCE_DIR}/qir/LayerKinds.def
  COMMAND ${CMAKE_CXX_COMPILER} -E -P -x c++ -I ${PROJECT_SOURCE_DIR}
    ${PROJECT_SOURCE_DIR}/${qir}/Ops.td.in -o ${source} VERBATIM)
quiren_tablegen(${qir}/Ops.h.inc ${source} -gen-op-decls)
quiren_tablegen(${qir}/Ops.cpp.inc ${source} -gen-op-defs)

set(extensions h cpp)
set(kinds decls defs)
foreach(extension kind IN ZIP_LISTS extensions kinds)
  quiren_tablegen(${zuna}/Interfaces.${extension}.inc ${PROJECT_SOURCE_DIR}/${zuna}/Interfaces.td
    -gen-op-interface-${kind})
  quiren_tablegen(${zuna}/Ops.${extension}.inc ${PROJECT_SOURCE_DIR}/${zuna}/Ops.td
    -gen-op-${kind})
endforeach()
