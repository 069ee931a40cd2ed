#pragma once

#include "compiler/BufferTables.h"
#include "proprietary/backends/zuna/v1/ci/passes/CommandPasses.h"
#include "qir/serialization/MemoryMap.h"
#include "qir/serialization/ObjectDeclTable.h"

namespace quiren::zuna::V1_X {

// What the rest of the compilation must know to place the tensors of finished commands in memory.
struct CollectedTensors {
  dla::ObjectDeclTable objects;  // the tensors and constants that need memory
  dla::BindingList bindings;     // the fields of commands that hold their addresses
  OrderGraph order;              // the groups of commands, with the tensors they read and write
};

// Fills `result` with the tensors of the commands. Logs an ERROR and returns false when a constant
// can't be an operand. `commands`, their graph and `context` must outlive `result`, which has
// functions that write the constants later.
bool CollectTensors(const ci::CommandInfoList& commands, const ci::PassContext& context,
                    CollectedTensors& result);

}  // namespace quiren::zuna::V1_X
