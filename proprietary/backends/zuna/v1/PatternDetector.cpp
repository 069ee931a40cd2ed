#include "proprietary/backends/zuna/v1/PatternDetector.h"

#include <llvm/ADT/SmallVector.h>

#include <algorithm>

namespace quiren::zuna {

// Returns whether the cores get about as much to do if a list of `commands` commands is cut in
// front of the positions `cuts`, and the cores take the pieces in turn. No core may get more than
// 2.5 times as many commands as another. Returns false if there are no cuts.
bool FindBalanceMethod(llvm::ArrayRef<uint32_t> cuts, uint32_t commands, uint32_t cores) {
  if (cuts.empty() || cores == 0) return false;

  // Deal out the pieces, and count the commands of each core.
  llvm::SmallVector<uint32_t, 4> commandsOfCore(cores);
  uint32_t begin = 0;
  for (size_t piece = 0; piece <= cuts.size(); ++piece) {
    const uint32_t end = piece < cuts.size() ? cuts[piece] : commands;
    commandsOfCore[piece % cores] += end - begin;
    begin = end;
  }

  constexpr double kMaxRatio = 2.5;
  const auto [fewest, most] = std::ranges::minmax(commandsOfCore);
  return kMaxRatio * fewest >= most;
}

}  // namespace quiren::zuna
