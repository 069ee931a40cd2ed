#pragma once

#include "proprietary/backends/zuna/v3/conversion/LoweringContext.h"

// The lowerings, a file a family, and what they need of each other.

namespace quiren::zuna::V3_0 {

using Lowering = std::function<LogicalResult(LoweringContext&)>;

// Keeps the patterns of those layers that the module has.
class PatternList {
 public:
  PatternList(mlir::RewritePatternSet& patterns, mlir::ModuleOp module,
              const ConversionOptions& options);

  template <typename Layer>
  void Add(Lowering lowering) {
    Add(Layer::getOperationName(), std::move(lowering));
  }
  // For a lowering that asks the layer for its parameters.
  template <typename Layer>
  void Add(LogicalResult (*lower)(Layer, LoweringContext&)) {
    Add<Layer>(Lowering([lower](LoweringContext& context) {
      return lower(mlir::cast<Layer>(context.source), context);
    }));
  }

 private:
  void Add(llvm::StringRef layer, Lowering lowering);

  mlir::RewritePatternSet& patterns_;
  std::shared_ptr<const ConversionOptions> options_;
  llvm::SmallDenseSet<llvm::StringRef> layers_;
};

void AddElementWisePatterns(PatternList& patterns);
void AddActivationPatterns(PatternList& patterns);
void AddPoolPatterns(PatternList& patterns);
void AddViewPatterns(PatternList& patterns);
void AddRearrangementPatterns(PatternList& patterns);
void AddResizePatterns(PatternList& patterns);
void AddConvolutionPatterns(PatternList& patterns);
void AddTransposedConvolutionPatterns(PatternList& patterns);
void AddSynchronizationPatterns(PatternList& patterns);

// A part of a tensor, with the extents of `result`: it begins at `offset`.
Value LoadView(LoweringContext& context, ShapeType result, Value tensor, const NNTesseract& offset,
               const NNMultiplier& multiplier = {1, 1, 1});
// Tensors side by side along an axis of their NHWC view.
Value Concatenate(LoweringContext& context, ShapeType result, ValueRange parts,
                  qir::Dimensions::Index axis);
// For what takes a single picture: calls `lower(result, picture)` for each, and joins the results.
// Null when it answers null.
Value LowerPictures(LoweringContext& context, ShapeType result, Value tensor,
                    llvm::function_ref<Value(ShapeType result, Value picture)> lower);
// The same elements with other extents, both in their NHWC view. Null for more channels than the
// store engine can count.
Value Reshape(LoweringContext& context, ShapeType result, Value tensor);

// How far the last windows reach beyond the picture, in place of what the layer says about its
// right and its bottom.
NNPadding TrimPadding(const qir::Dimensions& from, const qir::Dimensions& to, NNSize window,
                      NNSize stride, const NNPadding& padding);

// A convolution, after its layer has been looked at.
struct Convolution {
  ConvMode mode = ConvMode::Conv;
  ConvWeightMode weightMode = ConvWeightMode::Wgt1OC;
  ShapeType result;
  Value input;
  Value filter;
  // Four extents; outputs are the first.
  ShapeType filterType;
  mlir::qir::BytesAttr weights;  // null when the network computes them
  ConstantOperand bias;
  NNSize stride = {1, 1}, dilationRate = {1, 1};
  NNPadding padding;
  Conv3DInfo conv3DInfo;
};
// Null for what the engine can't do: steps and dilation at once, or a dilated body.
Value LowerConvolution(LoweringContext& context, Convolution convolution);

}  // namespace quiren::zuna::V3_0
