#pragma once

#include <llvm/ADT/StringMap.h>

#include "proprietary/backends/zuna/v3/conversion/LoweringContext.h"

// The lowerings, a file a family, and what they need of each other.

namespace quiren::zuna::V3_0 {

using Lowering = std::function<LogicalResult(LoweringContext&)>;

// One for each kind of layer that has any. Each conversion takes copies: a lowering may keep what
// it makes for several layers of a module.
class LoweringTable {
 public:
  template <typename Layer>
  void Add(Lowering lowering) {
    lowerings_.try_emplace(Layer::getOperationName(), std::move(lowering));
  }
  // For a lowering that asks the layer for its parameters.
  template <typename Layer>
  void Add(LogicalResult (*lower)(Layer, LoweringContext&)) {
    Add<Layer>(Lowering([lower](LoweringContext& context) {
      return lower(mlir::cast<Layer>(context.source), context);
    }));
  }

  // Null when there is none.
  const Lowering* Find(llvm::StringRef layer) const {
    const auto found = lowerings_.find(layer);
    return found == lowerings_.end() ? nullptr : &found->second;
  }

 private:
  llvm::StringMap<Lowering> lowerings_;
};

void AddElementWiseLowerings(LoweringTable& table);
void AddActivationLowerings(LoweringTable& table);
void AddPoolLowerings(LoweringTable& table);
void AddViewLowerings(LoweringTable& table);
void AddRearrangementLowerings(LoweringTable& table);
void AddResizeLowerings(LoweringTable& table);
void AddConvolutionLowerings(LoweringTable& table);
void AddTransposedConvolutionLowerings(LoweringTable& table);
void AddSynchronizationLowerings(LoweringTable& table);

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
