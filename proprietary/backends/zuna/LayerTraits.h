#pragma once

#include <llvm/ADT/SmallVector.h>

#include "qir/Layers.h"

namespace quiren::zuna {

// The properties of a layer on which its tiles depend. Those of a composite are true if they are
// true for any of its members.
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

// Estimates of the bytes of input and weights that a command reads. They serve to compare orders of
// its tiles, since a command reads more or less depending on that: if the outer loop goes over the
// tiles along the channels, or if the inner loop does.
struct WalkTransferSizes {
  uint64_t outerInput = 0, outerWeight = 0;
  uint64_t innerInput = 0, innerWeight = 0;
};
// Returns the orders in which the tiles of a layer with these traits can be computed, the one that
// reads least first. They are values of TileWalkMode: with 0 and 1 the outer loop goes over the
// channels, with 2 and 3 the inner loop does.
llvm::SmallVector<uint8_t, 4> BuildIndexSequenceForLayer(const LayerTraits& traits,
                                                         const WalkTransferSizes& sizes);

}  // namespace quiren::zuna
