#pragma once

#include <llvm/ADT/ArrayRef.h>

#include <cstdint>

namespace quiren::zuna {

// Returns whether cuts in a list of `commands` commands give all cores about as much to do. The
// list is cut in front of the positions `cuts`, which are ascending, and the cores take the pieces
// in turn. No core may get more than 2.5 times as many commands as another. Returns false
// when there are no cuts or no cores.
bool FindBalanceMethod(llvm::ArrayRef<uint32_t> cuts, uint32_t commands, uint32_t cores);

}  // namespace quiren::zuna
