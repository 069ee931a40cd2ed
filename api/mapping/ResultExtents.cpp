#include "api/mapping/ResultExtents.h"

#include "common/Log.h"
#include "qir/LayerQueries.h"
#include "qir/ShapeDerivation.h"

namespace quiren {
namespace {

using namespace qir;

// Returns whether the layer works on images or volumes. Their dimensions have fixed meanings, so
// each has to be as the layer computes it, even those of 1.
bool IsForImages(const Layer& layer) {
  return layer.Is<Conv2DBase, Conv3DLayer, Pool2DBase, Pool3DBase, BatchToSpaceLayer,
                  SpaceToBatchLayer, DepthToSpaceLayer, SpaceToDepthLayer, InstanceNormLayer>();
}

// For most layers a model may leave out dimensions of 1, or add some. So these are removed before
// dimensions are compared.
llvm::SmallVector<uint32_t, 5> WithoutOnes(const Dimensions& dims) {
  llvm::SmallVector<uint32_t, 5> others(dims.begin(), dims.end());
  llvm::erase(others, 1u);
  return others;
}

// For layers with two operands only the first dimensions may be left out or added. The operands are
// repeated where they have 1 element, and for that they are aligned at their last dimension.
llvm::ArrayRef<uint32_t> WithoutFirstOnes(const Dimensions& dims) {
  return dims.extents().drop_while([](uint32_t dimension) { return dimension == 1; });
}

// Returns the dimensions of a reduction's result, with 1 for each axis that is reduced. If the
// model leaves these axes out, that makes no difference to WithoutOnes.
Dimensions GetReducedDimensions(const ReduceBase& layer) {
  Dimensions dims = layer.GetInput(0)->shape;
  for (const uint32_t axis : CountAxesFromFirst(layer)) {
    if (axis < dims.GetRank()) dims[axis] = 1;
  }
  return dims;
}

// A transposed convolution can have results of several heights and widths, because the convolution
// that it reverses rounds them down. A filter of 3 rows with a stride of 2, for instance, turns
// both 5 and 6 rows into 2. `computed` has the smallest ones. A model may state larger ones, by
// less than the stride.
bool IsWithinStride(const TransposeConv2DLayer& layer, const Dimensions& computed,
                    const Dimensions& stated) {
  enum { kBatch, kHeight, kWidth, kChannels, kRank };
  return stated.GetRank() == kRank && stated[kBatch] == computed[kBatch] &&
         stated[kChannels] == computed[kChannels] &&
         stated[kHeight] - computed[kHeight] < layer.stride.height &&
         stated[kWidth] - computed[kWidth] < layer.stride.width;
}

// Returns whether the dimensions that a model states for a result are good for the layer, which has
// computed others.
bool AreEquivalent(const Layer& layer, const Dimensions& computed, const Dimensions& stated) {
  if (const auto* transposed = layer.As<TransposeConv2DLayer>()) {
    return IsWithinStride(*transposed, computed, stated);
  }
  if (IsForImages(layer)) return computed == stated;
  if (layer.Is<TwoOperandLayer>()) return WithoutFirstOnes(computed) == WithoutFirstOnes(stated);
  return WithoutOnes(computed) == WithoutOnes(stated);
}

}  // namespace

bool HasStatedExtents(std::string_view name, const Layer& layer) {
  // Only these kinds of layers are checked here. Others are checked when the graph is verified, or
  // they take the dimensions that the model states.
  const auto* reduction = layer.As<ReduceBase>();
  if (!reduction && !IsForImages(layer) &&
      !layer.Is<TwoOperandLayer, ArgMinMaxBase, GatherLayer, SplitLayer, TopKLayer, L2NormLayer,
                FullyConnectedLayer>()) {
    return true;
  }

  // If a dimension is left open, or the axes of a reduction aren't constant, the dimensions of the
  // result can't be computed yet.
  const auto isOpen = [](const Tensor* tensor) { return !tensor || tensor->shape.IsDynamic(); };
  if (layer.HasDynamicOutput() || llvm::any_of(layer.GetInputTensors(), isOpen) ||
      (reduction && !AsConstant(layer.GetInput(1)))) {
    return true;
  }

  const auto results =
      reduction ? std::optional(llvm::SmallVector<Dimensions, 4>{GetReducedDimensions(*reduction)})
                : DeriveOutputShapes(layer);
  if (!results) return false;
  for (uint32_t i = 0; i < layer.GetNumOutputs(); ++i) {
    const Dimensions& computed = (*results)[i];
    const Dimensions& stated = layer.GetOutput(i)->shape;
    if (AreEquivalent(layer, computed, stated)) continue;
    LogError("{}: output {} is {}, but the model says {}", name, i, computed, stated);
    return false;
  }
  return true;
}

}  // namespace quiren
