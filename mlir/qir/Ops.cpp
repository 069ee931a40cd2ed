/*
 * Compiles the generated definitions of the qir operations and registers them with their dialect.
 */
#include "mlir/qir/Ops.h"

#include <mlir/IR/Builders.h>

#include "mlir/qir/Dialect.h"

#define GET_OP_CLASSES
#include "mlir/qir/Ops.cpp.inc"

void mlir::qir::QIRDialect::RegisterOperations() {
  addOperations<
#define GET_OP_LIST
#include "mlir/qir/Ops.cpp.inc"
      >();
}
