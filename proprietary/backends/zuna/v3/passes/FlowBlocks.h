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

// Removes all blocks that consist of nothing but a terminator, except for the function's first and
// last block.
void CleanUpBlocks(mlir::func::FuncOp function);

// Lets an operation read a copy of its operand. Inserts a flow for the copy before the operation,
// or before the operation's own flow. If the tensor has too many channels for one flow, several
// flows copy its parts. Returns the operation that owns the copy's memory. If the operation's own
// flow computes the operand, reports an error and returns nullptr.
mlir::Operation* InsertDMAFlow(mlir::OpOperand& operand);

}  // namespace quiren::zuna::V3_0
