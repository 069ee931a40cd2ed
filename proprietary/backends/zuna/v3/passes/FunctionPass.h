#pragma once

#include <mlir/Dialect/Func/IR/FuncOps.h>
#include <mlir/Pass/Pass.h>

#include <functional>

#include "proprietary/backends/zuna/v3/passes/Passes.h"

namespace quiren::zuna::V3_0 {

// A pass that calls the callback `body` for each MLIR function, except for those that are only
// declared. The text of `name` must live as long as the pass, as string literals do.
class FunctionPass
    : public mlir::PassWrapper<FunctionPass, mlir::OperationPass<mlir::func::FuncOp>> {
 public:
  using Body = std::function<mlir::LogicalResult(mlir::func::FuncOp)>;

  FunctionPass(llvm::StringRef name, Body body) : name_(name), body_(std::move(body)) {}
  llvm::StringRef getName() const override { return name_; }
  void runOnOperation() override {
    if (!getOperation().isExternal() && failed(body_(getOperation()))) signalPassFailure();
  }

 private:
  const llvm::StringRef name_;
  const Body body_;
};

}  // namespace quiren::zuna::V3_0
