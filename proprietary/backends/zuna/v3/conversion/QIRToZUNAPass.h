#pragma once

#include <mlir/Dialect/Func/IR/FuncOps.h>
#include <mlir/IR/BuiltinOps.h>
#include <mlir/Pass/Pass.h>
#include <mlir/Transforms/DialectConversion.h>

#include <functional>

#include "qir/Layer.h"

// Layers, as operations of the `qir` dialect, become flows of engines, as operations of `zuna`.

namespace quiren::zuna::V3_0 {

struct ConversionOptions {
  // Sums of 16-bit products get a bit to spare.
  bool preferLargeAcc = false;

  // Convolutions read both parts of a concatenation themselves, if `fitsConvolutionBuffer` says so:
  // the input, with the channels of both parts, and the filter. Without it they never do.
  bool enableConcatFusion = false;
  bool concatFusionNeedsSingleUse = true;
  std::function<bool(const qir::Shape& input, const qir::Shape& filter, NNSize stride)>
      fitsConvolutionBuffer = nullptr;
};

// Whether layers of this kind become flows at all.
bool HasLowering(qir::LayerKind kind);

// Converts all functions of a module, or leaves it as it is. The reason of a failure goes to the
// context's diagnostics: "failed to legalize operation 'qir.SoftMaxLayer'".
mlir::LogicalResult ConvertQIRToZUNA(mlir::ModuleOp module, const ConversionOptions& options);

std::unique_ptr<mlir::Pass> CreateQIRToZUNAPass(const ConversionOptions& options);

// What ConvertQIRToZUNA converts the module's layers with. Afterwards flows still stand in one
// block, each between a `zuna.br` and its `zuna.flow_indicator`; SplitIntoFlows gives them blocks
// of their own.
void PopulateQIRToZUNAPatterns(mlir::RewritePatternSet& patterns, mlir::ModuleOp module,
                               const ConversionOptions& options);
void SplitIntoFlows(mlir::func::FuncOp function);

}  // namespace quiren::zuna::V3_0
