#pragma once

#include "host/zuna/Command.h"

namespace quiren::host::zuna {

// Executes a command and returns its result, which isn't stored yet. Throws CommandError.
//
// Two commands can form a group: the second one then reads the first one's result directly, not
// from memory. `previousResult` is that result for the second command of a group, and nullptr for
// every other command.
Tensor Execute(const Command& command, const Tensor* previousResult);

// Writes the result of a command to the memory that its output fields describe.
void StoreResult(const Command& command, const Tensor& result);

}  // namespace quiren::host::zuna
