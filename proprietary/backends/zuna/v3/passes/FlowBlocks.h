#pragma once

#include <mlir/Dialect/Func/IR/FuncOps.h>

#include "proprietary/backends/zuna/v3/dialect/Queries.h"

// A function is a single chain of blocks, which run in the order in which they stand. A block that
// ends with a `zuna.flow_indicator` is a flow: all its operations run on one core, as one batch of
// commands. The blocks between flows are plain: they end with a `zuna.br`, and their operations
// only describe tensors, or let a core wait for signals.

namespace quiren::zuna::V3_0 {

using mlir::zuna::V3_0::GetFlow;
namespace notes = mlir::zuna::V3_0::notes;

// Moves `first` and all operations after it to a new block, and lets the old block branch to that
// one. Returns the new block.
mlir::Block& SplitFlowBlock(mlir::Operation& first);

// Removes all blocks without operations but their terminator. The function's first block stays.
void CleanUpBlocks(mlir::func::FuncOp function);

// Lets an operation read a copy of its operand, and returns the operation that owns the copy's
// memory. Inserts a flow that makes the copy before the operation, or before the operation's own
// flow. Tensors with too many channels for one flow are copied by several. Returns
// nullptr and reports an error on the operation if the operand is made in the operation's own flow.
mlir::Operation* InsertDMAFlow(mlir::OpOperand& operand);

}  // namespace quiren::zuna::V3_0
