#include "proprietary/backends/zuna/v3/flows/FlowTiles.h"

#include "proprietary/backends/zuna/v3/flows/Decisions.h"

namespace quiren::zuna::V3_0 {

// Adds a flow, which is a block with the operations for a layer, to those that are to be computed
// together, tile by tile. The operations describe themselves to the search for tiles, which calls a
// flow a step. Returns StepStatus::Joined, or why the flow can't be computed together with those
// before it.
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
