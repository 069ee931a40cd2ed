#include "proprietary/backends/zuna/v3/passes/FlowBlocks.h"
#include "proprietary/backends/zuna/v3/passes/FunctionPass.h"

namespace quiren::zuna::V3_0 {
namespace {

using mlir::zuna::V3_0::TensorLoadViewOp;
using mlir::zuna::V3_0::TensorViewInterface;

// Returns whether the operation determines where the tensor lies in memory.
bool DeterminesPlace(mlir::Operation* op, mlir::Value tensor) {
  auto view = mlir::dyn_cast<TensorViewInterface>(op);
  return view && view.isViewOf(tensor);
}

// Later passes often ask where a tensor lies. If the operation that makes the tensor doesn't
// determine that, one of its users does, and all of them must be searched. This is slow if very
// many operations read the tensor, such as one for each image of a large batch. Lets them read a
// view of the whole tensor instead. Only operations that determine the tensor's place still use the
// tensor itself.
void InsertViewForManyReaders(mlir::Block& block) {
  constexpr unsigned kManyReaders = 64;
  for (mlir::Operation& op : block) {
    for (mlir::Value tensor :
         llvm::make_filter_range(op.getResults(), mlir::zuna::V3_0::IsTensor)) {
      if (!llvm::hasNItemsOrMore(tensor.getUses(), kManyReaders) || DeterminesPlace(&op, tensor)) {
        continue;
      }
      mlir::OpBuilder builder(op.getContext());
      if (GetFlow(block)) {
        builder.setInsertionPointToStart(block.getNextNode());
      } else {
        builder.setInsertionPointAfter(&op);
      }
      auto view = builder.create<TensorLoadViewOp>(
          op.getLoc(), tensor.getType(), tensor,
          mlir::qir::NNMultiplierAttr::get(builder.getContext(), {1, 1, 1}),
          mlir::qir::NNTesseractAttr::get(builder.getContext(), {}), nullptr);
      tensor.replaceUsesWithIf(view, [&](mlir::OpOperand& use) {
        return use.getOwner() != view && !DeterminesPlace(use.getOwner(), tensor);
      });
    }
  }
}

mlir::LogicalResult ScheduleBlocks(mlir::func::FuncOp function) {
  // Put a plain block before each flow.
  for (mlir::Block& block : llvm::make_early_inc_range(function)) {
    if (GetFlow(block)) SplitFlowBlock(block.front());
  }
  for (mlir::Block& block : function) InsertViewForManyReaders(block);

  // Move each operation of a plain block to the last plain block that comes before all its users.
  llvm::SmallVector<mlir::Block*> blocks;
  llvm::DenseMap<mlir::Block*, size_t> positions;
  for (mlir::Block& block : function) {
    positions[&block] = blocks.size();
    blocks.push_back(&block);
  }
  // Begin with the last operation, so that the users of an operation have moved before it does.
  for (mlir::Block* block : llvm::reverse(blocks)) {
    if (GetFlow(*block)) continue;
    for (mlir::Operation& op : llvm::make_early_inc_range(llvm::reverse(*block))) {
      if (op.use_empty()) continue;
      size_t target = blocks.size();
      for (mlir::Operation* user : op.getUsers()) {
        target = std::min(target, positions.lookup(user->getBlock()));
      }
      if (GetFlow(*blocks[target])) --target;
      if (blocks[target] != block) op.moveBefore(&blocks[target]->front());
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
