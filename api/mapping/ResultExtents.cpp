#include "api/mapping/ResultExtents.h"

#include "common/Log.h"
#include "qir/LayerQueries.h"
#include "qir/ShapeDerivation.h"

namespace quiren {
namespace {

using namespace qir;

// Images and volumes: each extent counts.
bool IsWindowedOrBlocked(const Layer& layer) {
  return layer.Is<Conv2DBase, Conv3DLayer, Pool2DBase, Pool3DBase, BatchToSpaceLayer,
                  SpaceToBatchLayer, DepthToSpaceLayer, SpaceToDepthLayer, InstanceNormLayer>();
}

// A model may leave out axes of one element, or add some. Where operands are repeated along axes,
// only the first ones: they are aligned at the last.
llvm::SmallVector<uint32_t, 5> WithoutOnes(const Dimensions& dims) {
  llvm::SmallVector<uint32_t, 5> extents(dims.begin(), dims.end());
  llvm::erase(extents, 1u);
  return extents;
}
llvm::ArrayRef<uint32_t> WithoutFirstOnes(const Dimensions& dims) {
  return dims.extents().drop_while([](uint32_t extent) { return extent == 1; });
}

// With an extent of 1 for each axis that is reduced.
Dimensions Reduce(const ReduceBase& layer) {
  Dimensions dims = layer.GetInput(0)->shape;
  for (const uint32_t axis : CountAxesFromFirst(layer)) {
    if (axis < dims.GetRank()) dims[axis] = 1;
  }
  return dims;
}

// The last windows of a transposed convolution may reach beyond the picture: it has more rows and
// columns then, but fewer than another window would make.
bool IsWithinStride(const TransposeConv2DLayer& layer, const Dimensions& made,
                    const Dimensions& stated) {
  return stated.GetRank() == 4 && stated[0] == made[0] && stated[3] == made[3] &&
         stated[1] - made[1] < layer.stride.height && stated[2] - made[2] < layer.stride.width;
}

bool Fits(const Layer& layer, const Dimensions& made, const Dimensions& stated) {
  if (const auto* transposed = layer.As<TransposeConv2DLayer>()) {
    return IsWithinStride(*transposed, made, stated);
  }
  if (IsWindowedOrBlocked(layer)) return made == stated;
  if (layer.Is<TwoOperandLayer>()) return WithoutFirstOnes(made) == WithoutFirstOnes(stated);
  return WithoutOnes(made) == WithoutOnes(stated);
}

}  // namespace

bool HasStatedExtents(std::string_view name, const Layer& layer) {
  // The others are compared when the graph is verified, or go by what the model states.
  const auto* reduction = layer.As<ReduceBase>();
  if (!reduction && !IsWindowedOrBlocked(layer) &&
      !layer.Is<TwoOperandLayer, ArgMinMaxBase, GatherLayer, SplitLayer, TopKLayer, L2NormLayer,
                FullyConnectedLayer>()) {
    return true;
  }
  const auto isOpen = [](const Tensor* tensor) { return !tensor || tensor->shape.IsDynamic(); };
  if (layer.HasDynamicOutput() || llvm::any_of(layer.GetInputTensors(), isOpen) ||
      (reduction && !AsConstant(layer.GetInput(1)))) {
    return true;
  }
  const auto results = reduction
                           ? std::optional(llvm::SmallVector<Dimensions, 4>{Reduce(*reduction)})
                           : DeriveOutputShapes(layer);
  if (!results) return false;
  for (uint32_t i = 0; i < layer.GetNumOutputs(); ++i) {
    const Dimensions& made = (*results)[i];
    const Dimensions& stated = layer.GetOutput(i)->shape;
    if (Fits(layer, made, stated)) continue;
    LogError("{}: output {} is {}, but the model says {}", name, i, made, stated);
    return false;
  }
  return true;
}

}  // namespace quiren
