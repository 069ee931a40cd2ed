#pragma once

#include <mlir/IR/Dialect.h>
#include <mlir/IR/MLIRContext.h>

#include <memory>

namespace mlir::qir {

// Layers of a graph as operations.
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

// A context that knows the dialects `qir` and `func`. It starts no threads, and its diagnostics
// don't print operations: with a layer come all its weights.
std::unique_ptr<mlir::MLIRContext> MakeContext();

}  // namespace quiren::qir
