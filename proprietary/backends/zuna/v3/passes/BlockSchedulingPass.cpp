#include "proprietary/backends/zuna/v3/passes/FlowBlocks.h"
#include "proprietary/backends/zuna/v3/passes/FunctionPass.h"

namespace quiren::zuna::V3_0 {
namespace {

mlir::LogicalResult ScheduleBlocks(mlir::FuncOp function) {
  for (mlir::Block& block : llvm::make_early_inc_range(function)) {
    if (GetFlow(block)) SplitFlowBlock(block.front());
  }
  llvm::SmallVector<mlir::Block*> blocks;
  llvm::DenseMap<mlir::Block*, size_t> positions;
  for (mlir::Block& block : function) {
    positions[&block] = blocks.size();
    blocks.push_back(&block);
  }
  // From the end on, so that whoever uses an operation has moved before it.
  for (mlir::Block* block : llvm::reverse(blocks)) {
    if (GetFlow(*block)) continue;
    for (mlir::Operation& op : llvm::make_early_inc_range(llvm::reverse(*block))) {
      if (op.use_empty()) continue;
      size_t first = blocks.size();
      for (mlir::Operation* user : op.getUsers()) {
        first = std::min(first, positions.lookup(user->getBlock()));
      }
      if (GetFlow(*blocks[first])) --first;
      if (blocks[first] != block) op.moveBefore(&blocks[first]->front());
    }
  }
  return mlir::success();
}

}  // namespace

std::unique_ptr<mlir::Pass> CreateBlockSchedulingPass() {
  return std::make_unique<FunctionPass>("(anonymous namespace)::BlockSchedulingPass",
                                        ScheduleBlocks);
}

}  // namespace quiren::zuna::V3_0
