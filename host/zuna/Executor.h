#pragma once

#include "host/zuna/Command.h"

namespace quiren::host::zuna {

// What a command makes of its input, which is what the command before it in its group gives, or
// lies in memory. Throws CommandError.
Tensor Execute(const Command& command, const Tensor* before);

// Puts a result where the command says.
void StoreResult(const Command& command, const Tensor& result);

}  // namespace quiren::host::zuna
