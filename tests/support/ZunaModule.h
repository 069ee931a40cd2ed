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

// Modules for ZUNA 3.0 from text. What is wrong with them is collected.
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

// The first operation of a kind.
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
