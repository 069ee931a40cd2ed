#include "proprietary/backends/zuna/LayerTraits.h"

#include <array>

#include "proprietary/backends/zuna/Pooling.h"
#include "proprietary/backends/zuna/Tiles.h"

namespace quiren::zuna {
namespace {

// Adds the layer's properties to `traits`. The search for tile sizes has rules that depend on them.
// A composite consists of several layers, and gets the properties of all of them.
void AddTraits(const qir::Layer& layer, LayerTraits& traits) {
  using namespace qir;  // NOLINT: thirty kinds
  traits.isElementWise |= layer.Is<ElementWiseBase>();
  traits.isConvolution |= layer.Is<ConvolutionBase>();
  traits.isDepthwise |= layer.Is<DepthwiseConv2DLayer>();
  traits.isResize |= layer.Is<ResizeBase>();
  traits.isReshape |= layer.Is<ReshapeLayer>();
  traits.rearrangesBlocks |=
      layer.Is<BatchToSpaceLayer, DepthToSpaceLayer, SpaceToBatchLayer, SpaceToDepthLayer>();

  // A pool is global-only if it covers the whole feature map, and the pooling engine can't move
  // such a window.
  if (const auto* pool = layer.As<Pool2DBase>()) {
    traits.isPool = true;
    traits.isGlobalOnlyPool = IsGlobalOnlyPooling(*pool, V1_X::PoolWindowLimits);
  } else if (const auto* custom = layer.As<BackendCustomLayer>()) {
    if (!IsCustomPoolingLayer(*custom)) return;
    traits.isPool = true;
    traits.isGlobalOnlyPool = IsCustomPoolingWindowUnsupported(*custom);
  } else if (layer.Is<TransposeLayer>()) {
    const auto order = GetConstantValues<int32_t>(layer.GetInput(1));
    // Axis i of the result is axis order[i] of the operand.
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

// Returns the orders in which the accelerator can compute the tiles of a layer, as values of
// TileWalkMode. The best ones come first: those that read the fewest bytes. `sizes` estimates how
// many bytes are read if the outer loop goes along the channels, and how many if an inner loop
// does.
llvm::SmallVector<uint8_t, 4> BuildIndexSequenceForLayer(const LayerTraits& traits,
                                                         const WalkTransferSizes& sizes) {
  // The first letter stands for the innermost loop. X goes over the tiles of a row, Y over those of
  // a column, B over the batch, and C over the channels.
  using enum TileWalkMode;

  // Orders that end with C have the channels as the outer loop.
  const uint64_t bytesWithOuterChannels = sizes.outerInput + sizes.outerWeight;
  const uint64_t bytesWithInnerChannels = sizes.innerInput + sizes.innerWeight;
  const auto bestFirst = bytesWithOuterChannels <= bytesWithInnerChannels
                             ? std::array{XYBC, YXBC, BCXY, BCYX}
                             : std::array{BCXY, BCYX, XYBC, YXBC};

  // Pools and resizes finish a column of tiles before the next one. Pools that cover the whole
  // feature map also need the channels as the outer loop.
  const bool mustFinishColumns = traits.isPool || traits.isResize;
  llvm::SmallVector<uint8_t, 4> possible;
  for (const TileWalkMode walk : bestFirst) {
    const bool finishesColumns = walk == YXBC || walk == BCYX;
    if (mustFinishColumns && !finishesColumns) continue;
    if (traits.isGlobalOnlyPool && walk != YXBC) continue;
    possible.push_back(static_cast<uint8_t>(walk));
  }
  return possible;
}

}  // namespace quiren::zuna
