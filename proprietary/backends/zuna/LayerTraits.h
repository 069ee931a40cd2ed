#pragma once

#include <llvm/ADT/SmallVector.h>

#include "qir/Layers.h"

namespace quiren::zuna {

// What the tile search needs to know of a layer, or of all members of a composite.
struct LayerTraits {
  bool isElementWise = false;
  bool isConvolution = false;
  bool isDepthwise = false;
  bool isPool = false;
  bool isGlobalOnlyPool = false;
  bool isResize = false;
  bool isReshape = false;
  bool rearrangesBlocks = false;  // between space and depth, or space and batch
  bool movesLastAxis = false;     // a transpose

  bool operator==(const LayerTraits&) const = default;
};
LayerTraits GetLayerTraits(const qir::Layer& layer);

// Bytes that a command reads when its outer loop goes over the picture, and when the inner one
// does.
struct WalkTransferSizes {
  uint64_t outerInput = 0, outerWeight = 0;
  uint64_t innerInput = 0, innerWeight = 0;
};
// The orders in which tiles of a layer with these traits can be walked, the best first: 0 and 1 go
// over the picture in the outer loop, 2 and 3 in the inner one.
llvm::SmallVector<uint8_t, 4> BuildIndexSequenceForLayer(const LayerTraits& traits,
                                                         const WalkTransferSizes& sizes);

}  // namespace quiren::zuna
