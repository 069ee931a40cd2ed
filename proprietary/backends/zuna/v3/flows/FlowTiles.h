#pragma once

#include "proprietary/backends/zuna/v3/flows/FlowPlan.h"
#include "proprietary/backends/zuna/v3/tiling/TileSearch.h"

// Finds tiles in which several flows are computed together, and applies them to the module. A flow
// is a block with the operations of ZUNA's engines for a layer.
//
//   FlowTiles tiles;
//   if (PushStep(tiles, flow) == StepStatus::Joined && DoTile(tiles.context)) CommitTiles(tiles);

namespace quiren::zuna::V3_0 {

struct FlowTiles {
  explicit FlowTiles(const TileOptions& options = {}) : context(options) {}
  void Reset() {
    context.Reset();
    plan = mlir::zuna::V3_0::FlowPlan();
  }

  TileContext context;              // describes the flows for the search
  mlir::zuna::V3_0::FlowPlan plan;  // what to change in the operations if tiles are found
};

// Adds `flow` to the flows that are computed together, and returns StepStatus::Joined. Returns
// StepStatus::NeedsNextFlow if `flow` has been added, but can only stay if the next flow joins,
// too, and reads the result of `flow` on the chip. Otherwise, the store engine would have to store
// two results, which it can't: that of `flow` and that of an earlier flow. Any other status tells
// why `flow` can't join. Then `tiles` must be reset before it is used again.
StepStatus PushStep(FlowTiles& tiles, mlir::Block& flow);

// Annotates the operations with their tiles and with the places of their data on the chip, and
// makes one flow of all flows.
void CommitTiles(const FlowTiles& tiles);

}  // namespace quiren::zuna::V3_0
