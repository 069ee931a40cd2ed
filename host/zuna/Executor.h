#pragma once

#include "host/zuna/Command.h"

namespace quiren::host::zuna {

// Executes a command and returns its result, which isn't stored yet. Throws an exception if the
// command asks for something impossible, or for something that the simulator doesn't support.
//
// Two commands can form a group: the second one reads the result of the first one directly, and not
// from memory. For the second command of a group, `previousResult` is this result. For all other
// commands it is nullptr.
Tensor Execute(const Command& command, const Tensor* previousResult);

// Writes the result of a command to the memory that its output fields describe.
void StoreResult(const Command& command, const Tensor& result);

}  // namespace quiren::host::zuna
