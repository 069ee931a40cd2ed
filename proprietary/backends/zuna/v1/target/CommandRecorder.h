#pragma once

#include "compiler/BufferTables.h"
#include "proprietary/backends/zuna/v1/ci/passes/CommandPasses.h"
#include "qir/serialization/MemoryMap.h"
#include "qir/serialization/ObjectDeclTable.h"

namespace quiren::zuna::V1_X {

// What the rest of the compilation needs to know of finished commands.
struct RecordedCommands {
  dla::ObjectDeclTable objects;  // all that needs memory
  dla::BindingList bindings;     // which command takes whose address
  OrderGraph order;              // who reads and writes what, group by group
};

// False, and an ERROR line, for a constant that can't be an operand. The commands and what the
// passes found out must outlive the result.
bool RecordCommands(const ci::CommandInfoList& commands, const ci::PassContext& context,
                    RecordedCommands& result);

}  // namespace quiren::zuna::V1_X
