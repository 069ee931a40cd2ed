#include "proprietary/backends/zuna/v1/PatternDetector.h"

#include <llvm/ADT/SmallVector.h>

#include <algorithm>

namespace quiren::zuna {
namespace {

// Deals out a list of `commands` commands to the cores, and returns how many each core gets. The
// list is cut in front of the positions `cuts`, and the cores take the pieces in turn. For example,
// the cuts 3 and 8 divide 10 commands into three pieces: commands 0 to 2, 3 to 7, and 8 to 9. The
// first of two cores gets the first and the last piece, and the second core gets the middle one.
llvm::SmallVector<uint32_t, 4> CountCommandsOfCores(llvm::ArrayRef<uint32_t> cuts,
                                                    uint32_t commands, uint32_t cores) {
  llvm::SmallVector<uint32_t, 4> commandsOfCore(cores);
  uint32_t begin = 0;
  for (size_t piece = 0; piece <= cuts.size(); ++piece) {
    const bool isLastPiece = piece == cuts.size();
    const uint32_t end = isLastPiece ? commands : cuts[piece];
    commandsOfCore[piece % cores] += end - begin;
    begin = end;
  }
  return commandsOfCore;
}

}  // namespace

// Returns whether the given cuts are balanced: whether no core gets more than 2.5 times as many
// commands as another. Returns false if there are no cuts or no cores.
bool FindBalanceMethod(llvm::ArrayRef<uint32_t> cuts, uint32_t commands, uint32_t cores) {
  if (cuts.empty() || cores == 0) return false;
  constexpr double kMaxRatio = 2.5;
  const auto commandsOfCore = CountCommandsOfCores(cuts, commands, cores);
  const auto [fewest, most] = std::ranges::minmax(commandsOfCore);
  return kMaxRatio * fewest >= most;
}

}  // namespace quiren::zuna
