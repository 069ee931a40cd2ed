#include "proprietary/backends/zuna/v3/passes/FlowBlocks.h"
#include "proprietary/backends/zuna/v3/passes/FunctionPass.h"

namespace quiren::zuna::V3_0 {
namespace {

// Sets the position for a view behind `op`. A flow only has operations of engines, so a view of its
// results comes behind the whole flow.
void SetPositionForView(mlir::OpBuilder& builder, mlir::Operation& op) {
  if (GetFlow(*op.getBlock())) {
    builder.setInsertionPointToStart(op.getBlock()->getNextNode());
  } else {
    builder.setInsertionPointAfter(&op);
  }
}

// Lets the readers of `tensor`, a result of `op`, read a view of it instead. Only operations that
// decide where the tensor lies in memory still read the tensor itself.
void InsertView(mlir::Operation& op, mlir::Value tensor) {
  mlir::OpBuilder builder(op.getContext());
  SetPositionForView(builder, op);
  // The view covers the whole tensor.
  auto view = TakePart(builder, op.getLoc(), tensor.getType(), tensor, /*firstChannel=*/0);
  tensor.replaceUsesWithIf(view, [&](mlir::OpOperand& use) {
    return use.getOwner() != view && !DecidesPlace(use.getOwner(), tensor);
  });
}

// Returns whether later passes would take long to find out where in memory `tensor`, a result of
// `op`, lies. This is the case if `op` doesn't decide the place, and the tensor has many readers.
// Later passes then search these readers for an operation that decides the place.
bool IsSlowToLocate(mlir::Operation& op, mlir::Value tensor) {
  constexpr unsigned kManyReaders = 64;
  return !DecidesPlace(&op, tensor) && llvm::hasNItemsOrMore(tensor.getUses(), kManyReaders);
}

// If very many operations read a tensor, lets them read a view of it instead. This makes later
// passes faster, which search all readers of the tensor itself.
void InsertViewForManyReaders(mlir::Block& block) {
  for (mlir::Operation& op : block) {
    for (mlir::Value result : op.getResults()) {
      const bool isTensor = mlir::zuna::V3_0::IsTensor(result);
      if (isTensor && IsSlowToLocate(op, /*tensor=*/result)) InsertView(op, /*tensor=*/result);
    }
  }
}

using BlockPositions = llvm::DenseMap<mlir::Block*, size_t>;

BlockPositions NumberBlocks(mlir::func::FuncOp function) {
  BlockPositions positions;
  size_t position = 0;
  for (mlir::Block& block : function) positions[&block] = position++;
  return positions;
}

// Returns the first block that has a user of `op`.
mlir::Block* FindFirstUserBlock(mlir::Operation& op, const BlockPositions& positions) {
  mlir::Block* first = nullptr;
  for (mlir::Operation* user : op.getUsers()) {
    mlir::Block* const block = user->getBlock();
    if (!first || positions.lookup(block) < positions.lookup(first)) first = block;
  }
  return first;
}

// Returns the last block in which `op` still comes before all its users, and which isn't a flow.
mlir::Block* FindLastPossibleBlock(mlir::Operation& op, const BlockPositions& positions) {
  mlir::Block* const block = FindFirstUserBlock(op, positions);
  // `op` can't move into a flow, only to the block right before it. That block isn't a flow, since
  // ScheduleBlocks has inserted it for such operations.
  return GetFlow(*block) ? block->getPrevNode() : block;
}

// Moves operations that describe tensors, such as constants and views, to where their result is
// first needed. Otherwise they could stand between two flows, which are the blocks with work for
// engines, and keep a later pass from joining these.
void MoveDescriptionsToFirstUsers(mlir::func::FuncOp function) {
  const BlockPositions positions = NumberBlocks(function);
  // Go backwards, so that the users of an operation have moved before it does.
  for (mlir::Block& block : llvm::reverse(function)) {
    const bool isFlow = GetFlow(block) != nullptr;
    if (isFlow) continue;
    // This block isn't a flow. So all its operations that have users only describe tensors, and may
    // move to a later block.
    for (mlir::Operation& op : llvm::make_early_inc_range(llvm::reverse(block))) {
      if (op.use_empty()) continue;  // such as the branch to the next block
      // Move `op` to the block of its first user. If this block is a flow, move `op` to the block
      // right before the flow instead.
      mlir::Block* const target = FindLastPossibleBlock(op, positions);
      if (target != &block) op.moveBefore(&target->front());
    }
  }
}

// Moves operations that only describe tensors, so that each tensor is described just before the
// first flow that needs it. A flow is a block whose operations run on ZUNA's engines. All other
// blocks are called plain.
mlir::LogicalResult ScheduleBlocks(mlir::func::FuncOp function) {
  // Move each flow to a new block. Its old block becomes an empty plain block right before the
  // flow, to which operations can move.
  for (mlir::Block& block : llvm::make_early_inc_range(function)) {
    if (GetFlow(block)) MoveFlowToNewBlock(block);
  }
  for (mlir::Block& block : function) InsertViewForManyReaders(block);
  MoveDescriptionsToFirstUsers(function);
  return mlir::success();
}

}  // namespace

std::unique_ptr<mlir::Pass> CreateBlockSchedulingPass() {
  return std::make_unique<FunctionPass>("(anonymous namespace)::BlockSchedulingPass",
                                        ScheduleBlocks);
}

}  // namespace quiren::zuna::V3_0
