#include "api/mapping/ResultExtents.h"

#include "common/Log.h"
#include "qir/LayerQueries.h"
#include "qir/ShapeDerivation.h"

namespace quiren {
namespace {

using namespace qir;

// Returns whether the layer works on images or volumes, and the size of its result follows from its
// inputs and parameters. For these layers, a model must state all dimensions of the result, even
// those of 1, because each has a meaning, such as the height. A ResizeLayer isn't among them: its
// result gets the size that the model states.
bool IsForImages(const Layer& layer) {
  return layer.Is<Conv2DBase, Conv3DLayer, Pool2DBase, Pool3DBase, BatchToSpaceLayer,
                  SpaceToBatchLayer, DepthToSpaceLayer, SpaceToDepthLayer, InstanceNormLayer>();
}

// Returns the dimensions that aren't 1. For most layers, a model may leave out dimensions of 1 from
// a result, or add some, so only the others are compared.
llvm::SmallVector<uint32_t, 5> WithoutOnes(const Dimensions& dims) {
  llvm::SmallVector<uint32_t, 5> others(dims.begin(), dims.end());
  llvm::erase(others, 1u);
  return others;
}

// Returns the dimensions without those of 1 at the beginning. For the result of a layer with two
// operands, such as a sum, a model may leave out or add dimensions of 1 only at the beginning,
// because the layer aligns its operands at their last dimensions.
llvm::ArrayRef<uint32_t> WithoutFirstOnes(const Dimensions& dims) {
  return dims.extents().drop_while([](uint32_t dimension) { return dimension == 1; });
}

// Returns the dimensions of a reduction's result, with 1 for each axis that is reduced. The model
// may leave out these axes: AreEquivalent ignores dimensions of 1.
Dimensions GetReducedDimensions(const ReduceBase& layer) {
  Dimensions dims = layer.GetInput(0)->shape;
  for (const uint32_t axis : CountAxesFromFirst(layer)) {
    if (axis < dims.GetRank()) dims[axis] = 1;
  }
  return dims;
}

// Returns whether a transposed convolution can have a result of the dimensions `stated`. Several
// heights and widths are possible, because the plain convolution that it reverses rounds them down:
// a filter of 3 rows with a stride of 2, for instance, turns both 5 and 6 rows into 2. `computed`
// has the smallest ones. Those of `stated` may be larger by less than the stride.
bool IsWithinStride(const TransposeConv2DLayer& layer, const Dimensions& computed,
                    const Dimensions& stated) {
  enum { kBatch, kHeight, kWidth, kChannels, kRank };
  return stated.GetRank() == kRank && stated[kBatch] == computed[kBatch] &&
         stated[kChannels] == computed[kChannels] &&
         stated[kHeight] - computed[kHeight] < layer.stride.height &&
         stated[kWidth] - computed[kWidth] < layer.stride.width;
}

// Returns whether a model may state the dimensions `stated` for a result if the layer computes the
// dimensions `computed` for it.
bool AreEquivalent(const Layer& layer, const Dimensions& computed, const Dimensions& stated) {
  if (const auto* transposed = layer.As<TransposeConv2DLayer>()) {
    return IsWithinStride(*transposed, computed, stated);
  }
  if (IsForImages(layer)) return computed == stated;
  if (layer.Is<TwoOperandLayer>()) return WithoutFirstOnes(computed) == WithoutFirstOnes(stated);
  return WithoutOnes(computed) == WithoutOnes(stated);
}

// Returns whether HasStatedExtents has to compare the dimensions that the layer computes for its
// results with those that the model states. Returns false, for instance, for a ResizeLayer, which
// takes its result's dimensions from the model.
bool MustCompareDimensions(const Layer& layer) {
  return IsForImages(layer) ||
         layer.Is<ReduceBase, TwoOperandLayer, ArgMinMaxBase, GatherLayer, SplitLayer, TopKLayer,
                  L2NormLayer, FullyConnectedLayer, ReverseLayer>();
}

// Returns whether all dimensions of `images` are known except for the batch, which comes first.
bool HasOnlyDynamicBatch(const Tensor* images) {
  if (!images || images->shape.empty()) return false;
  const llvm::ArrayRef<uint32_t> dims = images->shape.extents();
  return dims.front() == kDynamic && !llvm::is_contained(dims.drop_front(), kDynamic);
}

// Returns whether the dimensions of the layer's results can be computed already. They can't if some
// dimension is dynamic, or if the axes of a reduction, its second input, aren't constant. But the
// batch of a convolution or a pool may be dynamic, because the result has the same one.
bool CanComputeDimensions(const Layer& layer) {
  if (layer.Is<Conv2DBase, Conv3DLayer, Pool2DBase, Pool3DBase>() &&
      HasOnlyDynamicBatch(layer.GetInput(0)) && HasOnlyDynamicBatch(layer.GetOutput())) {
    return true;
  }
  const auto isUnknown = [](const Tensor* tensor) { return !tensor || tensor->shape.IsDynamic(); };
  if (layer.HasDynamicOutput() || llvm::any_of(layer.GetInputTensors(), isUnknown)) return false;
  constexpr uint32_t kAxes = 1;
  return !layer.Is<ReduceBase>() || AsConstant(layer.GetInput(kAxes));
}

// Returns the dimensions that the layer computes for its results. Returns std::nullopt, and logs an
// error, if its operands don't fit together.
std::optional<llvm::SmallVector<Dimensions, 4>> ComputeResultDimensions(const Layer& layer) {
  // DeriveOutputShapes refuses a reduction whose axes are negative, that is, count from the end. So
  // reductions have a function of their own.
  if (const auto* reduction = layer.As<ReduceBase>()) {
    return llvm::SmallVector<Dimensions, 4>{GetReducedDimensions(*reduction)};
  }
  return DeriveOutputShapes(layer);
}

}  // namespace

// Checks a layer that was created for an operation of the caller's model. Returns false if its
// operands don't fit together, or if the dimensions that the model states for a result don't match
// those that the layer computes.
bool HasStatedExtents(std::string_view name, const Layer& layer) {
  // Some layers are checked later, or take their dimensions from the model. For others, the
  // dimensions can't be computed yet, for instance because one is dynamic.
  if (!MustCompareDimensions(layer) || !CanComputeDimensions(layer)) return true;
  const auto results = ComputeResultDimensions(layer);
  if (!results) return false;

  // `computed` and `stated` needn't be equal. For most layers, a model may leave out dimensions of
  // extent 1, and state 5x3 instead of 1x5x3, for instance.
  for (uint32_t i = 0; i < layer.GetNumOutputs(); ++i) {
    const Dimensions& computed = (*results)[i];
    const Dimensions& stated = layer.GetOutput(i)->shape;
    if (!AreEquivalent(layer, computed, stated)) {
      LogError("{}: output {} is {}, but the model says {}", name, i, computed, stated);
      return false;
    }
  }
  return true;
}

}  // namespace quiren
