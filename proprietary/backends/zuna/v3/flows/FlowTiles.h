#pragma once

#include "proprietary/backends/zuna/v3/flows/Delegation.h"
#include "proprietary/backends/zuna/v3/tiling/TileSearch.h"

// Finds tiles in which several flows are computed together, and writes them to the operations:
//
//   FlowTiles tiles;
//   if (PushStep(tiles, flow) == StepStatus::Joined && DoTile(tiles.context)) CommitTiles(tiles);

namespace quiren::zuna::V3_0 {

struct FlowTiles {
  explicit FlowTiles(const TileOptions& options = {}) : context(options) {}
  void Reset() {
    context.Reset();
    delegation = mlir::zuna::V3_0::Delegation();
  }

  TileContext context;                      // describes the flows for the search
  mlir::zuna::V3_0::Delegation delegation;  // knows the operations that `context` describes
};

// Adds a flow, which is a block that ends with a `zuna.flow_indicator`, to those that are tiled
// together. Returns StepStatus::Joined, or why that is impossible. StepStatus::StoredTwice means
// that the flow can join if the next one does. After any other failure, `tiles` must be reset
// before it is used again.
StepStatus PushStep(FlowTiles& tiles, mlir::Block& flow);

// Writes the tiles and the places on the chip to the operations, as attributes that the encoders
// read. Moves the operations of all flows into the first flow's block.
void CommitTiles(const FlowTiles& tiles);

}  // namespace quiren::zuna::V3_0
