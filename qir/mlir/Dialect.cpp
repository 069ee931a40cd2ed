#include "qir/mlir/Dialect.h"

#include <mlir/Dialect/Func/IR/FuncOps.h>

namespace mlir::qir {

QIRDialect::QIRDialect(MLIRContext* context)
    : Dialect(getDialectNamespace(), context, TypeID::get<QIRDialect>()) {
  RegisterTypes();
  RegisterAttributes();
  RegisterOperations();
}

}  // namespace mlir::qir

namespace quiren::qir {

std::unique_ptr<mlir::MLIRContext> MakeContext() {
  auto context = std::make_unique<mlir::MLIRContext>(mlir::MLIRContext::Threading::DISABLED);
  // Without this call, MLIR still takes a lock for each type and attribute.
  context->disableMultithreading();
  context->loadDialect<mlir::qir::QIRDialect, mlir::func::FuncDialect>();
  context->printOpOnDiagnostic(false);
  return context;
}

}  // namespace quiren::qir
