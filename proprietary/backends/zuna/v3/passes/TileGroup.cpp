#include "proprietary/backends/zuna/v3/passes/TileGroup.h"

#include "common/Log.h"

namespace quiren::zuna::V3_0 {

// Describes the flows to the search for tiles, as steps that are computed together. Returns false
// if one of the flows can't be computed together with the flows before it.
static bool PushSteps(FlowTiles& tiles, llvm::ArrayRef<mlir::Block*> flows) {
  for (mlir::Block* flow : flows) {
    const StepStatus status = PushStep(tiles, *flow);
    // NeedsNextFlow means that `flow` can only join the flows before it if the next flow joins
    // them, too. This needn't be checked here: DLFPass, which forms the groups of several flows,
    // never ends a group with such a flow.
    if (status != StepStatus::Joined && status != StepStatus::NeedsNextFlow) return false;
  }
  return true;
}

// Finds tiles in which the flows can be computed together, and which fit on the chip. Returns false
// if there are none. `mayBypassBuffer` tells whether the element-wise engine may take the results
// of convolutions directly, instead of through the buffer that engines share.
static bool FindTiles(FlowTiles& tiles, llvm::ArrayRef<mlir::Block*> flows, bool mayBypassBuffer) {
  tiles.Reset();
  if (!PushSteps(tiles, flows)) return false;
  tiles.context.SetLinksInFlow(mayBypassBuffer);
  return DoTile(tiles.context);
}

// Joins successive flows, each with the operations for one layer, to a single flow that is computed
// tile by tile. `mayBypassBuffer` tells whether the element-wise engine may take the results of
// convolutions directly, instead of through the buffer that engines share.
mlir::LogicalResult TileGroup(FlowTiles& tiles, llvm::ArrayRef<mlir::Block*> flows,
                              bool mayBypassBuffer) {
  if (!FindTiles(tiles, flows, mayBypassBuffer)) {
    LogError("Failed to fuse selected flows.");
    return mlir::failure();
  }
  CommitTiles(tiles);
  return mlir::success();
}

}  // namespace quiren::zuna::V3_0
