/*
 * Defines the dialect's generated operation classes and registers them.
 */
#include "qir/mlir/Ops.h"

#include <mlir/IR/Builders.h>

#include "qir/mlir/Dialect.h"

#define GET_OP_CLASSES
#include "qir/mlir/Ops.cpp.inc"

// Under GET_OP_LIST, the include yields only the class names.
void mlir::qir::QIRDialect::RegisterOperations() {
  addOperations<
#define GET_OP_LIST
#include "qir/mlir/Ops.cpp.inc"
      >();
}
