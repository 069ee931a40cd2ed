#pragma once

#include "proprietary/backends/zuna/v3/tiling/TileContext.h"
#include "qir/Shape.h"

// Finds tiles for all steps of a context, and places for all that they need on the chip.

namespace quiren::zuna::V3_0 {

// Good tiles. False when there are none, and when a group of flows is better off apart. Afterwards
// the context holds all decisions.
bool DoTile(TileContext& context);

// Any tiles at all of a single step, for which one of each suffices in the convolution buffer. The
// first that fit, or those that read the least from memory.
bool MinimalTileSearch(TileContext& context, bool firstFit);

// Places everything for the tiles in `context.cfgs`.
bool Allocate(TileContext& context, std::optional<ConvWeightMode> weightMode,
              llvm::ArrayRef<ActAndWgtPlacements> placements);

// Whether a convolution could read its input from two tensors, whose channels together are those of
// `input`. It needs room for both.
bool GetWgtMemoryRequests(const qir::Shape& input, const qir::Shape& filter, NNSize stride);

}  // namespace quiren::zuna::V3_0
