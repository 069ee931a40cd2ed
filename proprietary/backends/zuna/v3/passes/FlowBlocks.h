#pragma once

#include <mlir/Dialect/Func/IR/FuncOps.h>

#include "proprietary/backends/zuna/v3/dialect/Queries.h"

// A function consists of blocks, which run one after the other. A block that ends with a
// `zuna.flow_indicator` is a flow: its operations run on ZUNA's engines, as one batch of commands
// for one core. All other blocks are called plain. Their operations only describe tensors, or let a
// core wait for signals. They end with a `zuna.br`, except for the function's last block, which
// ends with a `func.return`.

namespace quiren::zuna::V3_0 {

using mlir::zuna::V3_0::GetFlow;
namespace annotations = mlir::zuna::V3_0::annotations;

// Moves `first` and all operations behind it to a new block, and lets the old block continue with
// that one. Returns the new block.
mlir::Block& SplitFlowBlock(mlir::Operation& first);

// Moves the operations of a flow to a new block behind `block`, and returns the new block, which is
// the flow from now on. `block` becomes an empty plain block, for operations that must come before
// the flow.
inline mlir::Block& MoveFlowToNewBlock(mlir::Block& block) { return SplitFlowBlock(block.front()); }

// Moves `position` and all operations behind it to a new block, like SplitFlowBlock. But returns
// the old block, which now ends right before `position`, and runs before the new one.
inline mlir::Block& EndBlockBefore(mlir::Operation& position) {
  mlir::Block* const block = position.getBlock();
  SplitFlowBlock(position);
  return *block;
}

// Removes all blocks that consist of nothing but a terminator, except for the function's first and
// last block.
void CleanUpBlocks(mlir::func::FuncOp function);

// Lets an operation read a copy of its operand. Inserts a flow for the copy before the operation,
// or before the operation's own flow. If the tensor has too many channels for one flow, several
// flows copy its parts. Returns the operation that owns the copy's memory. If the operation's own
// flow computes the operand, reports an error and returns nullptr.
mlir::Operation* InsertDMAFlow(mlir::OpOperand& operand);

// The next two functions only describe where tensors lie in memory. They copy nothing.

// Describes a part of `tensor`: the channels from `firstChannel` on. `type` is that of the part.
mlir::zuna::V3_0::TensorLoadViewOp TakePart(mlir::OpBuilder& builder, mlir::Location location,
                                            mlir::Type type, mlir::Value tensor,
                                            uint32_t firstChannel);
// Describes a tensor of the given type in which `part` fills the channels from `firstChannel` on.
mlir::zuna::V3_0::TensorStoreViewOp PlacePart(mlir::OpBuilder& builder, mlir::Location location,
                                              mlir::Type type, mlir::Value part,
                                              uint32_t firstChannel);

// Returns whether `op` decides where in memory `tensor` lies. This can be an operation with the
// result `tensor`, such as one that takes a part of another tensor, or one that makes `tensor` a
// part of a larger one. An engine's store doesn't decide this.
inline bool DecidesPlace(mlir::Operation* op, mlir::Value tensor) {
  auto view = mlir::dyn_cast<mlir::zuna::V3_0::TensorViewInterface>(op);
  return view && view.isViewOf(tensor);
}

}  // namespace quiren::zuna::V3_0
