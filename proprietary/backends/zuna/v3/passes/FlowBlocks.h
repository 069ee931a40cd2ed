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

// Moves `first` and all operations behind it to a new block, which runs right after the old one.
// Returns the new block. If the old block was a flow, the new block is the flow from now on, and
// the old one is a plain block.
mlir::Block& SplitFlowBlock(mlir::Operation& first);

// Moves all operations of the flow `block` to a new block, and returns the new block, which is the
// flow from now on. `block` becomes an empty plain block, which runs right before the flow. Callers
// can insert operations there.
inline mlir::Block& MoveFlowToNewBlock(mlir::Block& block) { return SplitFlowBlock(block.front()); }

// Moves `position` and all operations behind it to a new block, like SplitFlowBlock. But returns
// the old block, which keeps the operations before `position`. If the old block was a flow, the new
// block is the flow from now on.
inline mlir::Block& EndBlockBefore(mlir::Operation& position) {
  mlir::Block* const block = position.getBlock();
  SplitFlowBlock(position);
  return *block;
}

// Removes all blocks that consist of nothing but a terminator, except for the function's first and
// last block.
void CleanUpBlocks(mlir::func::FuncOp function);

// Inserts a flow that copies the tensor of `operand`, and lets `operand` read the copy. If the
// tensor has too many channels for one flow, inserts several flows, which copy a part each. Returns
// the operation whose result is the copy. If the same flow computes the tensor and reads it by
// `operand`, reports an error and returns nullptr.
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

// Returns whether `op` decides where in memory `tensor` lies. For example, `op` can take `tensor`
// out of a larger tensor, or make `tensor` a part of a larger one. But the operation with which an
// engine stores `tensor` doesn't decide this.
inline bool DecidesPlace(mlir::Operation* op, mlir::Value tensor) {
  auto view = mlir::dyn_cast<mlir::zuna::V3_0::TensorViewInterface>(op);
  return view && view.isViewOf(tensor);
}

}  // namespace quiren::zuna::V3_0
