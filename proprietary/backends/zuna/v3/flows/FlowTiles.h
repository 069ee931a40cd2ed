#pragma once

#include "proprietary/backends/zuna/v3/flows/Delegation.h"
#include "proprietary/backends/zuna/v3/tiling/TileSearch.h"

// Flows of operations join a search for tiles, and learn what it decided:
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

  TileContext context;                      // the search, which knows no operations
  mlir::zuna::V3_0::Delegation delegation;  // and the way back to them
};

// Adds a block that ends with a `zuna.flow_indicator`. After a failure the tiles are good for
// nothing until they are reset.
StepStatus PushStep(FlowTiles& tiles, mlir::Block& flow);

// Writes tiles and places to the operations, as attributes that encoders read. Several flows become
// one, in the first one's block.
void CommitTiles(const FlowTiles& tiles);

}  // namespace quiren::zuna::V3_0
