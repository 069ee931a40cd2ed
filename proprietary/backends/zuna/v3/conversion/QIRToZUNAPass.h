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
  // In a convolution of 16-bit integers, sums that need up to 31 bits normally get an accumulator
  // of 32 bits, and sums that need 32 bits get one of 33 bits. If `preferLargeAcc` is true, sums
  // that need 31 bits get an accumulator of 33 bits, too.
  bool preferLargeAcc = false;

  // Whether a convolution may read both parts of a concatenated input, so that they needn't be
  // concatenated in memory.
  bool enableConcatFusion = false;
  // Whether `enableConcatFusion` only applies to concatenated tensors that no other layer reads.
  bool concatFusionNeedsSingleUse = true;
  // Returns whether the convolution buffer has room for a convolution that reads two tensors
  // instead of their concatenation. `input` is the shape of the concatenation. If this function is
  // empty, convolutions never read two tensors.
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

// The two halves of ConvertQIRToZUNA.
//
// PopulateQIRToZUNAPatterns adds a pattern for each kind of layer that `module` contains and that
// can be converted. The patterns create all flows of a function in one block. SplitIntoFlows then
// gives each flow a block of its own.
void PopulateQIRToZUNAPatterns(mlir::RewritePatternSet& patterns, mlir::ModuleOp module,
                               const ConversionOptions& options);
void SplitIntoFlows(mlir::func::FuncOp function);

}  // namespace quiren::zuna::V3_0
