#include "proprietary/backends/zuna/v3/passes/FlowBlocks.h"
#include "proprietary/backends/zuna/v3/passes/FunctionPass.h"

namespace quiren::zuna::V3_0 {
namespace {

using mlir::zuna::V3_0::TensorLoadViewOp;
using mlir::zuna::V3_0::TensorViewInterface;

// Returns whether the operation decides where in memory the tensor lies.
bool DeterminesPlace(mlir::Operation* op, mlir::Value tensor) {
  auto view = mlir::dyn_cast<TensorViewInterface>(op);
  return view && view.isViewOf(tensor);
}

// Lets operations read a view of a whole tensor instead of the tensor itself if there are very many
// of them, such as one for each image of a large batch. Later passes often ask where in memory a
// tensor lies. One of its users may decide that, so they search all users, which takes long if
// there are many. Afterwards, only users that can decide it still read the tensor itself.
void InsertViewForManyReaders(mlir::Block& block) {
  constexpr unsigned kManyReaders = 64;
  for (mlir::Operation& op : block) {
    for (mlir::Value tensor :
         llvm::make_filter_range(op.getResults(), mlir::zuna::V3_0::IsTensor)) {
      // If `op` itself decides where its result lies, later passes don't search the users.
      if (!llvm::hasNItemsOrMore(tensor.getUses(), kManyReaders) || DeterminesPlace(&op, tensor)) {
        continue;
      }

      // Insert a view of the whole tensor behind the operation. If the operation belongs to a flow,
      // which only has operations of engines, the view goes to the block behind the flow.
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

// Returns the position of the block in which the first user of `op` stands. `positions` has those
// of all blocks.
size_t FindFirstUserBlock(mlir::Operation& op,
                          const llvm::DenseMap<mlir::Block*, size_t>& positions) {
  size_t first = positions.size();
  for (mlir::Operation* user : op.getUsers()) {
    first = std::min(first, positions.lookup(user->getBlock()));
  }
  return first;
}

// Moves operations that only describe tensors close to the flows that use them. A flow is a block
// whose operations run on ZUNA's engines. The blocks between flows are called plain.
mlir::LogicalResult ScheduleBlocks(mlir::func::FuncOp function) {
  // Insert a plain block before each flow.
  for (mlir::Block& block : llvm::make_early_inc_range(function)) {
    if (GetFlow(block)) SplitFlowBlock(block.front());
  }
  for (mlir::Block& block : function) InsertViewForManyReaders(block);

  // Move each operation of a plain block to the block of its first user. If this is a flow, move it
  // to the plain block before the flow.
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
      size_t target = FindFirstUserBlock(op, positions);
      if (GetFlow(*blocks[target])) --target;  // to the plain block before it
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
