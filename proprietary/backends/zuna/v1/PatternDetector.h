#pragma once

#include <llvm/ADT/ArrayRef.h>

#include <cstdint>

namespace quiren::zuna {

// Whether a list of commands that is cut in front of these positions, in ascending order, and dealt
// out to the cores in turn gives no core more than 2.5 times as many commands as another.
bool FindBalanceMethod(llvm::ArrayRef<uint32_t> cuts, uint32_t commands, uint32_t cores);

}  // namespace quiren::zuna
