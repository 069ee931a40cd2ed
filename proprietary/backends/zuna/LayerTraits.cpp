#include "proprietary/backends/zuna/LayerTraits.h"

#include <array>

#include "proprietary/backends/zuna/Pooling.h"
#include "proprietary/backends/zuna/Tiles.h"

namespace quiren::zuna {
namespace {

// Returns whether the layer is a 2-D pool, or a custom pooling of this backend.
bool IsPool(const qir::Layer& layer) {
  if (layer.Is<qir::Pool2DBase>()) return true;
  const auto* custom = layer.As<qir::BackendCustomLayer>();
  return custom && IsCustomPoolingLayer(*custom);
}

// Returns whether the pooling engine can't move the pool's window, and must compute a single pixel
// from the whole feature map instead.
bool CanOnlyPoolWholeMap(const qir::Layer& pool) {
  if (const auto* pool2D = pool.As<qir::Pool2DBase>()) {
    return IsGlobalOnlyPooling(*pool2D, V1_X::PoolWindowLimits);
  }
  // A custom pooling always covers the whole feature map.
  return IsCustomPoolingWindowUnsupported(*pool.As<qir::BackendCustomLayer>());
}

// Returns whether the transpose moves the operand's last axis to another position. For example, the
// order 0 3 1 2 does, but 0 2 1 3 doesn't. Returns false if the order of the axes isn't constant.
bool MovesLastAxis(const qir::TransposeLayer& transpose) {
  // Axis i of the result is axis order[i] of the operand.
  const auto order = qir::GetConstantValues<int32_t>(transpose.GetInput(1));
  return !order.empty() && order.back() != static_cast<int32_t>(order.size()) - 1;
}

// Adds the layer's properties to `traits`. The search for tile sizes has rules that depend on them.
// A composite consists of several layers, and gets the properties of all of them.
void AddTraits(const qir::Layer& layer, LayerTraits& traits) {
  traits.isElementWise |= layer.Is<qir::ElementWiseBase>();
  traits.isConvolution |= layer.Is<qir::ConvolutionBase>();
  traits.isDepthwise |= layer.Is<qir::DepthwiseConv2DLayer>();
  traits.isResize |= layer.Is<qir::ResizeBase>();
  traits.isReshape |= layer.Is<qir::ReshapeLayer>();
  traits.rearrangesBlocks |= layer.Is<qir::BatchToSpaceLayer, qir::DepthToSpaceLayer,
                                      qir::SpaceToBatchLayer, qir::SpaceToDepthLayer>();
  if (IsPool(layer)) {
    traits.isPool = true;
    // If a composite has several pools, the last one determines `isGlobalOnlyPool`.
    traits.isGlobalOnlyPool = CanOnlyPoolWholeMap(layer);
  }
  if (const auto* transpose = layer.As<qir::TransposeLayer>()) {
    traits.movesLastAxis |= MovesLastAxis(*transpose);
  }
  if (const auto* composite = layer.As<qir::CompositeLayer>()) {
    for (const qir::Layer& member : composite->layers) AddTraits(member, traits);
  }
}

}  // namespace

LayerTraits GetLayerTraits(const qir::Layer& layer) {
  LayerTraits traits;
  AddTraits(layer, traits);
  return traits;
}

// Returns whether the accelerator can compute the tiles of a layer in this order. For pools and
// resizes, the order must go down one column of tiles after the other.
static bool IsOrderPossible(TileWalkMode order, const LayerTraits& traits) {
  using enum TileWalkMode;
  if (traits.isGlobalOnlyPool) return order == YXBC;
  const bool goesDownColumns = order == YXBC || order == BCYX;
  return goesDownColumns || !(traits.isPool || traits.isResize);
}

// Returns the orders in which tiles can be computed, beginning with those that read fewer bytes.
// How much they read depends on whether the loop over the channels is the outermost one.
static std::array<TileWalkMode, 4> GetOrdersByBytesRead(const WalkTransferSizes& sizes) {
  using enum TileWalkMode;
  const uint64_t bytesWithOuterChannels = sizes.outerInput + sizes.outerWeight;
  const uint64_t bytesWithInnerChannels = sizes.innerInput + sizes.innerWeight;
  // The last letter of an order is its outermost loop, such as C for the channels.
  if (bytesWithOuterChannels <= bytesWithInnerChannels) return {XYBC, YXBC, BCXY, BCYX};
  return {BCXY, BCYX, XYBC, YXBC};
}

// Returns the orders in which the accelerator can compute the tiles of a layer, as numbers of
// TileWalkMode. Orders that read fewer bytes come first.
llvm::SmallVector<uint8_t, 4> BuildIndexSequenceForLayer(const LayerTraits& traits,
                                                         const WalkTransferSizes& sizes) {
  llvm::SmallVector<uint8_t, 4> sequence;
  for (const TileWalkMode order : GetOrdersByBytesRead(sizes)) {
    if (IsOrderPossible(order, traits)) sequence.push_back(static_cast<uint8_t>(order));
  }
  return sequence;
}

}  // namespace quiren::zuna
