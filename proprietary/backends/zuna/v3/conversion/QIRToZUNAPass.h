#pragma once

#include <mlir/Dialect/Func/IR/FuncOps.h>
#include <mlir/IR/BuiltinOps.h>
#include <mlir/Pass/Pass.h>
#include <mlir/Transforms/DialectConversion.h>

#include <functional>

#include "qir/Layer.h"

// Converts the layers of a network, which are operations of the `qir` dialect, to operations of the
// `zuna` dialect. Most layers become a flow: a block of operations that runs on one core, from
// loaders over engines to a store.

namespace quiren::zuna::V3_0 {

struct ConversionOptions {
  // Whether convolutions of 16-bit integers get an accumulator of 33 bits, instead of the usual 32,
  // if their sums need 31 bits. Larger sums get a larger accumulator in any case, and smaller sums
  // never do.
  bool preferLargeAcc = false;

  // Whether a convolution may read both parts of a concatenated input, so that they needn't be
  // concatenated in memory.
  bool enableConcatFusion = false;
  // Whether a convolution may only read both parts if no other layer reads the concatenated tensor.
  bool concatFusionNeedsSingleUse = true;
  // Returns whether a convolution that reads both parts of a concatenated input fits into the
  // convolution buffer. `input` has the channels of both parts. If this function is empty,
  // convolutions never read two parts.
  std::function<bool(const qir::Shape& input, const qir::Shape& filter, NNSize stride)>
      fitsConvolutionBuffer = nullptr;
};

// Returns whether there is a conversion for layers of this kind. It may still refuse a layer.
bool HasLowering(qir::LayerKind kind);

// Converts all functions of a module. If a layer can't be converted, this fails, leaves the module
// as it was, and names the layer in a diagnostic: "failed to legalize operation
// 'qir.SoftMaxLayer'".
mlir::LogicalResult ConvertQIRToZUNA(mlir::ModuleOp module, const ConversionOptions& options);

std::unique_ptr<mlir::Pass> CreateQIRToZUNAPass(const ConversionOptions& options);

// The two halves of ConvertQIRToZUNA, for callers with a conversion of their own. There are only
// patterns for the kinds of layers that `module` has. They create all flows in one block, each
// between a `zuna.br` and a `zuna.flow_indicator`. SplitIntoFlows then gives each flow a block of
// its own.
void PopulateQIRToZUNAPatterns(mlir::RewritePatternSet& patterns, mlir::ModuleOp module,
                               const ConversionOptions& options);
void SplitIntoFlows(mlir::func::FuncOp function);

}  // namespace quiren::zuna::V3_0
