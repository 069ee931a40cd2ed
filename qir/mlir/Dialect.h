#pragma once

#include <mlir/IR/Dialect.h>
#include <mlir/IR/MLIRContext.h>

#include <memory>

namespace mlir::qir {

// The MLIR dialect `qir`, with an operation for almost every kind of layer.
class QIRDialect : public Dialect {
 public:
  explicit QIRDialect(MLIRContext* context);
  static constexpr StringLiteral getDialectNamespace() { return "qir"; }

  Type parseType(DialectAsmParser& parser) const override;
  void printType(Type type, DialectAsmPrinter& printer) const override;
  Attribute parseAttribute(DialectAsmParser& parser, Type) const override;
  void printAttribute(Attribute attribute, DialectAsmPrinter& printer) const override;

 private:
  void RegisterTypes();
  void RegisterAttributes();
  void RegisterOperations();
};

}  // namespace mlir::qir

namespace quiren::qir {

// Creates a context that knows the dialects `qir` and `func`. It starts no threads. Its error
// messages don't contain the operation that they are about, because that could print all weights of
// a layer.
std::unique_ptr<mlir::MLIRContext> MakeContext();

}  // namespace quiren::qir
