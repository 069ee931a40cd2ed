#include "proprietary/backends/zuna/v3/passes/TileGroup.h"

#include "common/Log.h"

namespace quiren::zuna::V3_0 {

mlir::LogicalResult TileGroup(TileContext& context, llvm::ArrayRef<mlir::Block*> flows,
                              bool linksInFlow) {
  context.Reset();
  const bool haveJoined = llvm::all_of(flows, [&](mlir::Block* flow) {
    const StepStatus status = PushStep(context, *flow);
    return status == StepStatus::Joined || status == StepStatus::StoredTwice;
  });
  context.SetLinksInFlow(linksInFlow);
  if (!haveJoined || !DoTile(context)) {
    LogError("Failed to fuse selected flows.");
    return mlir::failure();
  }
  CommitTiles(context);
  return mlir::success();
}

}  // namespace quiren::zuna::V3_0
