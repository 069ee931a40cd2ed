#include "proprietary/backends/zuna/v3/passes/TileGroup.h"

#include "common/Log.h"

namespace quiren::zuna::V3_0 {

// Joins successive flows, the chains of operations for a layer each, to a single one that is
// computed tile by tile. First describes the flows to `tiles`, then searches for tiles that fit on
// the chip, and writes them to the operations. Fails if there are none.
mlir::LogicalResult TileGroup(FlowTiles& tiles, llvm::ArrayRef<mlir::Block*> flows,
                              bool mayBypassBuffer) {
  tiles.Reset();
  const bool haveJoined = llvm::all_of(flows, [&](mlir::Block* flow) {
    const StepStatus status = PushStep(tiles, *flow);
    // StoredTwice means that the flow can only be joined together with the next one. When DLFPass
    // puts several flows into a group, it makes sure that the last one isn't such a flow.
    return status == StepStatus::Joined || status == StepStatus::StoredTwice;
  });
  tiles.context.SetMayBypassBuffer(mayBypassBuffer);
  if (!haveJoined || !DoTile(tiles.context)) {
    LogError("Failed to fuse selected flows.");
    return mlir::failure();
  }
  CommitTiles(tiles);
  return mlir::success();
}

}  // namespace quiren::zuna::V3_0
