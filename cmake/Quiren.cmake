# The pieces every CMakeLists.txt of the project is made of.

find_package(LLVM 19.1 REQUIRED CONFIG)
find_package(fmt REQUIRED)
find_package(cxxopts REQUIRED)
find_package(nlohmann_json REQUIRED)
find_package(ZLIB REQUIRED)
find_package(Threads REQUIRED)
find_library(FARMHASH_LIBRARY farmhash REQUIRED)

find_program(CCACHE ccache)
if(CCACHE)
  # What one clone has compiled, another in a different folder finds in the cache.
  set(CCACHE env CCACHE_BASEDIR=${PROJECT_SOURCE_DIR} CCACHE_NOHASHDIR=1 ${CCACHE})
  set(CMAKE_C_COMPILER_LAUNCHER ${CCACHE})
  set(CMAKE_CXX_COMPILER_LAUNCHER ${CCACHE})
endif()
include(CheckLinkerFlag)
foreach(linker mold lld)
  check_linker_flag(CXX -fuse-ld=${linker} LINKER_${linker})
  if(LINKER_${linker})
    add_link_options(-fuse-ld=${linker})
    break()
  endif()
endforeach()

# The compilers that CI runs have nothing to warn of. Others may, even of libraries' headers.
if("${CMAKE_CXX_COMPILER_ID} ${CMAKE_CXX_COMPILER_VERSION}" MATCHES "^(GNU 12|GNU 14|Clang 19)\\.")
  set(CMAKE_COMPILE_WARNING_AS_ERROR ON)
endif()

# What all code of ours is compiled with.
add_library(quiren_flags INTERFACE)
target_compile_options(quiren_flags INTERFACE -Wall -Wextra -ffp-contract=off)
if(CMAKE_CXX_COMPILER_ID STREQUAL "GNU")
  # g++ 12 sees overlapping copies in std::string where there are none.
  target_compile_options(quiren_flags INTERFACE $<$<COMPILE_LANGUAGE:CXX>:-Wno-restrict>
    # MLIR's handles, such as types, return references to data that their context owns.
    $<$<COMPILE_LANGUAGE:CXX>:-Wno-dangling-reference>)
  # With link-time optimisation, g++ 12 reads the head of a list too early, and no network runs.
  if(CMAKE_CXX_COMPILER_VERSION VERSION_LESS 13 AND
      (CMAKE_INTERPROCEDURAL_OPTIMIZATION OR CMAKE_CXX_FLAGS MATCHES "-flto"))
    target_compile_options(quiren_flags INTERFACE -fno-strict-aliasing)
  endif()
else()
  # Clang warns of a deprecated function that g++ 12's std::stable_sort calls.
  target_compile_options(quiren_flags INTERFACE $<$<COMPILE_LANGUAGE:CXX>:-Wno-deprecated-declarations>)
endif()
target_include_directories(quiren_flags INTERFACE
  ${PROJECT_SOURCE_DIR} ${PROJECT_SOURCE_DIR}/include ${PROJECT_SOURCE_DIR}/proprietary/include)
# ConstantPlaces.cpp includes a file by assembly, which link-time optimisation wouldn't find.
set_source_files_properties(proprietary/backends/zuna/v1/tiling/ConstantPlaces.cpp PROPERTIES
  COMPILE_OPTIONS -fno-lto)
if(QUIREN_SANITIZE)
  # With their checks in between, g++ 12 takes parts of the standard library for uninitialised.
  target_compile_options(quiren_flags INTERFACE
    $<$<COMPILE_LANG_AND_ID:CXX,GNU>:-Wno-maybe-uninitialized>
    -fsanitize=${QUIREN_SANITIZE} -fno-sanitize-recover=all -fno-omit-frame-pointer -g1)
  # cxxopts negates the lowest integer, which overflows, and relies on the result.
  set_source_files_properties(common/Options.cpp PROPERTIES
    COMPILE_OPTIONS -fno-sanitize=signed-integer-overflow)
  # The sanitizer stands between dlopen and the library that calls it, so that our $ORIGIN goes unseen;
  # an old-style path in the program holds for every caller.
  add_link_options(-fsanitize=${QUIREN_SANITIZE} -Wl,--disable-new-dtags)
endif()

# The archives themselves: MLIR's CMake package brings a second copy of LLVM along, and LLVM's brings
# libraries that nothing here calls.
set(llvm_archives ${LLVM_LIBRARY_DIR}/libLLVMSupport.a ${LLVM_LIBRARY_DIR}/libLLVMDemangle.a
  ZLIB::ZLIB)
set(mlir_archives "")
foreach(name Transforms TransformUtils Rewrite RewritePDL PDLToPDLInterp PDLInterpDialect
    PDLDialect FuncDialect Parser AsmParser BytecodeReader Pass Analysis CallInterfaces
    ControlFlowInterfaces DataLayoutInterfaces FunctionInterfaces InferIntRangeInterface
    LoopLikeInterface MemorySlotInterfaces SideEffectInterfaces SubsetOpInterface ViewLikeInterface
    ValueBoundsOpInterface DestinationStyleOpInterface RuntimeVerifiableOpInterface Presburger IR
    Support)
  list(APPEND mlir_archives ${LLVM_LIBRARY_DIR}/libMLIR${name}.a)
endforeach()
set(MLIR_TBLGEN mlir-tblgen-19)  # this machine's, also for 32-bit ARM

# Generated headers are included by their path below this folder. They don't pass our warnings.
# LLVM's are there, too: in their own folder libc++ may have put its cxxabi.h, which hides g++'s. Those
# of another version look older than what was compiled: with a folder for each, all is compiled anew.
set(GENERATED ${CMAKE_BINARY_DIR}/generated/${LLVM_PACKAGE_VERSION})
target_include_directories(quiren_flags SYSTEM INTERFACE ${GENERATED})
file(MAKE_DIRECTORY ${GENERATED})
foreach(name llvm llvm-c mlir)
  file(CREATE_LINK ${LLVM_INCLUDE_DIRS}/${name} ${GENERATED}/${name} SYMBOLIC)
endforeach()
add_custom_target(generated_headers)
add_dependencies(quiren_flags generated_headers)

# quiren_tablegen(<file below generated/> <source> <option>...). The source can include what lies in the
# project's folder of the same name, and in qir/mlir; TableGen's own list of that is wrong where a path
# has blanks.
function(quiren_tablegen file source)
  cmake_path(GET file PARENT_PATH folder)
  file(MAKE_DIRECTORY ${GENERATED}/${folder})
  file(GLOB included CONFIGURE_DEPENDS ${PROJECT_SOURCE_DIR}/${folder}/*.td
    ${PROJECT_SOURCE_DIR}/qir/mlir/*.td)
  add_custom_command(OUTPUT ${GENERATED}/${file} DEPENDS ${source} ${included}
    COMMAND ${MLIR_TBLGEN} ${ARGN} -I ${PROJECT_SOURCE_DIR} -I ${LLVM_INCLUDE_DIRS} ${source}
      -o ${GENERATED}/${file} VERBATIM)
  string(REPLACE "/" "_" target ${file})
  add_custom_target(${target} DEPENDS ${GENERATED}/${file})
  add_dependencies(generated_headers ${target})
endfunction()

# quiren_folders(<dir>...): an object library for each folder there and below, from every .cpp in it.
function(quiren_folders)
  set(objects "")
  foreach(root ${ARGN})
    file(GLOB_RECURSE sources CONFIGURE_DEPENDS RELATIVE ${PROJECT_SOURCE_DIR}
      ${PROJECT_SOURCE_DIR}/${root}/*.cpp)
    list(FILTER sources EXCLUDE REGEX "/bintemp/")  # a program, whose results the library holds
    foreach(source ${sources})
      cmake_path(GET source PARENT_PATH dir)
      string(REPLACE "/" "_" name ${dir}_objects)
      if(NOT TARGET ${name})
        add_library(${name} OBJECT)
        target_link_libraries(${name} PRIVATE quiren_flags fmt::fmt cxxopts::cxxopts
          nlohmann_json::nlohmann_json)
        list(APPEND objects ${name})
      endif()
      target_sources(${name} PRIVATE ${PROJECT_SOURCE_DIR}/${source})
    endforeach()
  endforeach()
  set(QUIREN_OBJECTS ${objects} PARENT_SCOPE)
endfunction()

# From the same objects: libquiren.so, which exports the C interface alone, and libquiren_internal.so,
# which shows every symbol to the tests and benchmarks. Both link the library `platform`.
function(quiren_libraries platform)
  set(mlir_quiren -Wl,--start-group ${mlir_archives} -Wl,--end-group)
  # The tests use more of MLIR than the library does, and there may be but one copy of it.
  set(mlir_quiren_internal -Wl,--whole-archive ${mlir_archives} -Wl,--no-whole-archive)
  foreach(library quiren quiren_internal)
    add_library(${library} SHARED)
    target_link_libraries(${library} PRIVATE ${QUIREN_OBJECTS} quiren_flags ${platform}
      ${mlir_${library}} ${llvm_archives} fmt::fmt ${FARMHASH_LIBRARY} Threads::Threads
      ${CMAKE_DL_LIBS})
    target_link_options(${library} PRIVATE -Wl,--no-undefined -Wl,--enable-new-dtags)
    set_target_properties(${library} PROPERTIES BUILD_RPATH "$ORIGIN" INSTALL_RPATH "$ORIGIN")
  endforeach()
  set_target_properties(quiren_internal PROPERTIES EXCLUDE_FROM_ALL ON)
  # Its functions call each other straight, as those of libquiren.so do.
  target_link_options(quiren_internal PRIVATE -Wl,-Bsymbolic-functions)
  target_include_directories(quiren INTERFACE ${PROJECT_SOURCE_DIR}/include)
  target_link_options(quiren PRIVATE -Wl,--version-script=${PROJECT_SOURCE_DIR}/api/quiren.map
    -Wl,--gc-sections)
  set_property(TARGET quiren APPEND PROPERTY LINK_DEPENDS ${PROJECT_SOURCE_DIR}/api/quiren.map)
  target_link_libraries(quiren_internal INTERFACE quiren_flags fmt::fmt ${llvm_archives})
endfunction()
