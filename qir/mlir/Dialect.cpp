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
  context->disableMultithreading();  // else types and attributes are locked all the same
  context->loadDialect<mlir::qir::QIRDialect, mlir::func::FuncDialect>();
  context->printOpOnDiagnostic(false);
  return context;
}

}  // namespace quiren::qir
