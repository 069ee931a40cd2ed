#include "proprietary/backends/zuna/v3/passes/TileGroup.h"

#include "common/Log.h"

namespace quiren::zuna::V3_0 {

mlir::LogicalResult TileGroup(FlowTiles& tiles, llvm::ArrayRef<mlir::Block*> flows,
                              bool linksInFlow) {
  tiles.Reset();
  const bool haveJoined = llvm::all_of(flows, [&](mlir::Block* flow) {
    const StepStatus status = PushStep(tiles, *flow);
    // After StoredTwice the flow joins together with the next one.
    return status == StepStatus::Joined || status == StepStatus::StoredTwice;
  });
  tiles.context.SetLinksInFlow(linksInFlow);
  if (!haveJoined || !DoTile(tiles.context)) {
    LogError("Failed to fuse selected flows.");
    return mlir::failure();
  }
  CommitTiles(tiles);
  return mlir::success();
}

}  // namespace quiren::zuna::V3_0
