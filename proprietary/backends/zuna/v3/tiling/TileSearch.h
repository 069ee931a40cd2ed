#pragma once

#include "proprietary/backends/zuna/v3/tiling/TileContext.h"
#include "qir/Shape.h"

// Searches for tiles in which all steps of a TileContext can be computed together, and for places
// on the chip for all data that these tiles need.

namespace quiren::zuna::V3_0 {

// Finds good tiles. Returns false if it finds none, or if the steps are probably faster apart than
// together. Otherwise `context` holds all decisions.
bool DoTile(TileContext& context);

// Finds tiles for a single step that take little room: normally, the convolution buffer holds one
// tile at a time. With `firstFit`, takes the first tiles that fit. Otherwise compares a few that
// fit, and takes those that read the least from memory. Returns false if no tiles fit.
bool MinimalTileSearch(TileContext& context, bool firstFit);

// Finds places on the chip for all data that the tiles in `context.cfgs` need. Tries `placements`
// in their order, or all possible ones if `placements` is empty. Returns false if that is
// impossible.
bool Allocate(TileContext& context, std::optional<ConvWeightMode> weightMode,
              llvm::ArrayRef<ActAndWgtPlacements> placements);

// Despite its name, returns no requests, but an estimate: whether a convolution fits on the chip if
// it reads its input from two tensors, whose channels together are those of `input`.
bool GetWgtMemoryRequests(const qir::Shape& input, const qir::Shape& filter, NNSize stride);

}  // namespace quiren::zuna::V3_0
