#include "qir/mlir/Dialect.h"

#include <mlir/Dialect/StandardOps/IR/Ops.h>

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
  static const mlir::DialectRegistry registry = [] {
    mlir::DialectRegistry dialects;
    dialects.insert<mlir::qir::QIRDialect, mlir::StandardOpsDialect>();
    return dialects;
  }();
  auto context =
      std::make_unique<mlir::MLIRContext>(registry, mlir::MLIRContext::Threading::DISABLED);
  context->disableMultithreading();  // else types and attributes are locked all the same
  context->loadDialect<mlir::qir::QIRDialect, mlir::StandardOpsDialect>();
  context->printOpOnDiagnostic(false);
  return context;
}

}  // namespace quiren::qir
