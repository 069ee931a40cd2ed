#pragma once

#include <mlir/Dialect/Func/IR/FuncOps.h>

#include "proprietary/backends/zuna/v3/dialect/Queries.h"

// A function is one chain of blocks, in the order in which they stand. Those that end with a
// `zuna.flow_indicator` are flows: all that they do runs on one core, as one batch of commands.
// Plain blocks stand between them, end with a `zuna.br`, and only describe tensors.

namespace quiren::zuna::V3_0 {

using mlir::zuna::V3_0::GetFlow;
namespace notes = mlir::zuna::V3_0::notes;

// Moves an operation and all behind it to a new block, to which the old one leads.
mlir::Block& SplitFlowBlock(mlir::Operation& first);

// Removes blocks that do nothing, but for the first.
void CleanUpBlocks(mlir::func::FuncOp function);

// Lets an operation read a copy, and returns what owns that. The flow that makes it, or several for
// very many channels, stands in front of the operation, and of its whole flow. An error on the
// operation, and null, when its own flow makes what it reads.
mlir::Operation* InsertDMAFlow(mlir::OpOperand& operand);

}  // namespace quiren::zuna::V3_0
