#include "proprietary/backends/zuna/v3/passes/FlowBlocks.h"
#include "proprietary/backends/zuna/v3/passes/FunctionPass.h"

namespace quiren::zuna::V3_0 {
namespace {

using mlir::zuna::V3_0::TensorLoadViewOp;
using mlir::zuna::V3_0::TensorViewInterface;

constexpr unsigned kManyReaders = 64;

bool TellsWhere(mlir::Operation* op, mlir::Value tensor) {
  auto view = mlir::dyn_cast<TensorViewInterface>(op);
  return view && view.isViewOf(tensor);
}

// Whoever asks where a tensor lies looks at all that use it, unless its producer tells. So many
// readers, such as those of each picture of a large batch, get a view that tells all of them.
void GatherReaders(mlir::Block& block) {
  for (mlir::Operation& op : block) {
    for (mlir::Value tensor :
         llvm::make_filter_range(op.getResults(), mlir::zuna::V3_0::IsTensor)) {
      if (!llvm::hasNItemsOrMore(tensor.getUses(), kManyReaders) || TellsWhere(&op, tensor)) {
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
        return use.getOwner() != view && !TellsWhere(use.getOwner(), tensor);
      });
    }
  }
}

mlir::LogicalResult ScheduleBlocks(mlir::func::FuncOp function) {
  for (mlir::Block& block : llvm::make_early_inc_range(function)) {
    if (GetFlow(block)) SplitFlowBlock(block.front());
  }
  for (mlir::Block& block : function) GatherReaders(block);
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
