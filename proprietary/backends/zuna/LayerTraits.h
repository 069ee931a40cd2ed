#pragma once

#include <llvm/ADT/SmallVector.h>

#include "qir/Layers.h"

namespace quiren::zuna {

// The properties of a layer on which its tiles depend. A composite layer has those of all its
// members together.
struct LayerTraits {
  bool isElementWise = false;
  bool isConvolution = false;
  bool isDepthwise = false;
  bool isPool = false;
  bool isGlobalOnlyPool = false;  // see IsGlobalOnlyPooling
  bool isResize = false;
  bool isReshape = false;
  bool rearrangesBlocks = false;  // between space and depth, or space and batch
  bool movesLastAxis = false;     // a transpose that moves the channels

  bool operator==(const LayerTraits&) const = default;
};
LayerTraits GetLayerTraits(const qir::Layer& layer);

// Estimates of how many bytes of input and of weights a command reads. They only serve to compare
// the orders in which its tiles can be computed. `outerInput` and `outerWeight` are for orders
// whose outermost loop goes over the channels, `innerInput` and `innerWeight` for all other orders.
struct WalkTransferSizes {
  uint64_t outerInput = 0, outerWeight = 0;
  uint64_t innerInput = 0, innerWeight = 0;
};
// Returns the orders in which the tiles of a layer with these traits can be computed, as values of
// TileWalkMode. The orders for which `sizes` has the smaller estimate come first.
llvm::SmallVector<uint8_t, 4> BuildIndexSequenceForLayer(const LayerTraits& traits,
                                                         const WalkTransferSizes& sizes);

}  // namespace quiren::zuna
