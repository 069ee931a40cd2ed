#include "proprietary/backends/zuna/LayerTraits.h"

#include "proprietary/backends/zuna/Pooling.h"

namespace quiren::zuna {
namespace {

void AddTraits(const qir::Layer& layer, LayerTraits& traits) {
  using namespace qir;  // NOLINT: thirty kinds
  traits.isElementWise |= layer.Is<ElementWiseBase>();
  traits.isConvolution |= layer.Is<ConvolutionBase>();
  traits.isDepthwise |= layer.Is<DepthwiseConv2DLayer>();
  traits.isResize |= layer.Is<ResizeBase>();
  traits.isReshape |= layer.Is<ReshapeLayer>();
  traits.rearrangesBlocks |=
      layer.Is<BatchToSpaceLayer, DepthToSpaceLayer, SpaceToBatchLayer, SpaceToDepthLayer>();
  if (const auto* pool = layer.As<Pool2DBase>()) {
    traits.isPool = true;
    traits.isGlobalOnlyPool = IsGlobalOnlyPooling(*pool, V1_X::PoolWindowLimits);
  } else if (const auto* custom = layer.As<BackendCustomLayer>()) {
    if (!IsCustomPoolingLayer(*custom)) return;
    traits.isPool = true;
    traits.isGlobalOnlyPool = IsCustomPoolingWindowUnsupported(*custom);
  } else if (layer.Is<TransposeLayer>()) {
    const auto order = GetConstantValues<int32_t>(layer.GetInput(1));
    traits.movesLastAxis |=
        !order.empty() && order.back() != static_cast<int32_t>(order.size()) - 1;
  } else if (const auto* composite = layer.As<CompositeLayer>()) {
    for (const Layer& member : composite->layers) AddTraits(member, traits);
  }
}

}  // namespace

LayerTraits GetLayerTraits(const qir::Layer& layer) {
  LayerTraits traits;
  AddTraits(layer, traits);
  return traits;
}

llvm::SmallVector<uint8_t, 4> BuildIndexSequenceForLayer(const LayerTraits& traits,
                                                         const WalkTransferSizes& sizes) {
  const bool prefersOuter =
      sizes.innerInput + sizes.innerWeight >= sizes.outerInput + sizes.outerWeight;
  llvm::SmallVector<uint8_t, 4> order;
  for (uint8_t i = 0; i < 4; ++i) {
    const uint8_t walk = prefersOuter ? i : i ^ 2;  // 0, 1, 2, 3 or 2, 3, 0, 1
    // Global pools only take order 1, other pools and resizes 1 and 3: down the tiles of a column
    // first, then on to the next column.
    const bool isPossible = traits.isGlobalOnlyPool            ? walk == 1
                            : traits.isPool || traits.isResize ? walk % 2 == 1
                                                               : true;
    if (isPossible) order.push_back(walk);
  }
  return order;
}

}  // namespace quiren::zuna
