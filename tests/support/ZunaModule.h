#pragma once

#include <gmock/gmock.h>
#include <mlir/IR/BuiltinOps.h>
#include <mlir/IR/Verifier.h>
#include <mlir/Parser/Parser.h>

#include <string>

#include "proprietary/backends/zuna/v3/dialect/Queries.h"
#include "qir/mlir/Dialect.h"

namespace quiren::test {

using namespace mlir::zuna::V3_0;  // NOLINT: a list of its operations

// Reads MLIR modules for ZUNA 3.0 from text. `errors` collects all messages about them.
struct ZunaModules {
  ZunaModules() {
    LoadZunaDialects(*context);
    context->getDiagEngine().registerHandler([this](mlir::Diagnostic& diagnostic) {
      errors += diagnostic.str() + "\n";
      return mlir::success();
    });
  }

  mlir::OwningOpRef<mlir::ModuleOp> Read(const std::string& text) {
    return mlir::parseSourceString<mlir::ModuleOp>(text, context.get());
  }

  std::unique_ptr<mlir::MLIRContext> context = qir::MakeContext();
  std::string errors;
};

inline std::string ToText(mlir::Operation* op) {
  std::string text;
  llvm::raw_string_ostream(text) << *op;
  return text;
}

// Returns the first operation of class Op, or a null one if there is none.
template <typename Op>
Op Find(mlir::ModuleOp module) {
  Op found;
  module.walk([&](Op op) {
    found = op;
    return mlir::WalkResult::interrupt();
  });
  return found;
}

}  // namespace quiren::test
