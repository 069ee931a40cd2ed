#include "proprietary/backends/zuna/v3/flows/FlowTiles.h"

#include "proprietary/backends/zuna/v3/flows/Decisions.h"

namespace quiren::zuna::V3_0 {

// Adds `flow`, a block with the operations for a layer, to the flows that are to be computed
// together, tile by tile. Calls `pushTileStep` for the operations, which tells the search for tiles
// what it must know about them. FlowTiles.h explains the status that PushStep returns.
StepStatus PushStep(FlowTiles& tiles, mlir::Block& flow) {
  const StepStatus status = tiles.context.AddStep();
  if (status != StepStatus::Joined) return status;
  tiles.plan.flows.push_back(&flow);
  for (mlir::Operation& op : flow) {
    auto step = mlir::dyn_cast<mlir::zuna::V3_0::TileStepInterface>(op);
    if (step && failed(step.pushTileStep(tiles))) return StepStatus::Refused;
  }
  return tiles.context.CheckStep();
}

void CommitTiles(const FlowTiles& tiles) {
  WriteDecisions(tiles.context, tiles.plan);
  JoinFlows(tiles.context, tiles.plan);
}

}  // namespace quiren::zuna::V3_0
