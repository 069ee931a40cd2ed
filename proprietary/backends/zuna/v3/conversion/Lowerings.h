#pragma once

#include <llvm/ADT/StringMap.h>

#include "proprietary/backends/zuna/v3/conversion/LoweringContext.h"

// The table of all lowerings, and functions that lowerings of several files use.

namespace quiren::zuna::V3_0 {

// Converts one layer. It may fail at any point: MLIR then removes the operations that it has
// created.
using Lowering = std::function<LogicalResult(LoweringContext&)>;

// The lowerings by the name of their layer. Each conversion of a module uses its own copies of
// them. So a lowering can be an object with a state, in which it keeps what several layers of the
// module share.
class LoweringTable {
 public:
  template <typename Layer>
  void Add(Lowering lowering) {
    lowerings_.try_emplace(Layer::getOperationName(), std::move(lowering));
  }
  // Adds a function that takes the layer as a `Layer`, so that it can read the layer's parameters.
  template <typename Layer>
  void Add(LogicalResult (*lower)(Layer, LoweringContext&)) {
    Add<Layer>(Lowering([lower](LoweringContext& context) {
      return lower(mlir::cast<Layer>(context.source), context);
    }));
  }

  // Returns the function that converts the layer with this name, or null if there is none.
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

// Each of the next four functions returns a tensor of the type `result`, and creates the operations
// that it needs for that.

// Selects the part of `tensor` that begins at `offset`. `multiplier` can leave out rows, columns or
// images (see ScalePitch).
Value LoadView(LoweringContext& context, ShapeType result, Value tensor, const NNTesseract& offset,
               const NNMultiplier& multiplier = {1, 1, 1});
// Concatenates tensors along an axis of their NHWC view.
Value Concatenate(LoweringContext& context, ShapeType result, ValueRange parts,
                  qir::Dimensions::Index axis);
// Calls `lower(result, image)` for each image of a batch and concatenates the results, for
// operations that take only one image. Returns null if `lower` does.
Value LowerImages(LoweringContext& context, ShapeType result, Value tensor,
                  llvm::function_ref<Value(ShapeType result, Value image)> lower);
// Gives `tensor` another shape. Returns null if the store engine can't do that because there are
// too many channels or rows.
Value Reshape(LoweringContext& context, ShapeType result, Value tensor);

// Returns the type that `shape` has with the extents `dims`.
ShapeType ReplaceExtents(LoweringContext& context, const qir::Shape& shape,
                         const qir::Dimensions& dims);
// Returns the type of a single image of a batch with the shape `batch`.
ShapeType GetTypeOfOneImage(LoweringContext& context, const qir::Shape& batch);

// Returns the padding of a convolution or pool as the engines need it. `from` and `to` are the
// extents of its input and its result. `window` includes the gaps of a dilated filter. On the right
// and at the bottom, a layer can have more padding than its last windows reach. The returned
// padding ends where these windows end.
NNPadding TrimPadding(const qir::Dimensions& from, const qir::Dimensions& to, NNSize window,
                      NNSize stride, const NNPadding& padding);

// The operands of convolutions and fully connected layers.
enum ConvolutionOperand : uint32_t { kInput, kFilter, kBias };

// The parameters of a layer with weights, for LowerConvolution.
struct Convolution {
  ConvMode mode = ConvMode::Conv;
  ConvWeightMode weightMode = ConvWeightMode::Wgt1OC;
  ShapeType result;
  Value input;
  Value filter;
  ShapeType filterType;          // has four axes, normally those of FilterAxis
  mlir::qir::BytesAttr weights;  // the constant filter; null if the network computes it
  ConstantOperand bias;
  NNSize stride = {1, 1}, dilationRate = {1, 1};
  NNPadding padding;
  Conv3DInfo conv3DInfo;
};
// Creates the flow that computes a convolution, or a flow for each image, and returns the result.
// Returns null if the engine doesn't support it: a convolution with a stride and a dilation, or a
// dilated 3-D one.
Value LowerConvolution(LoweringContext& context, Convolution convolution);

}  // namespace quiren::zuna::V3_0
