#include "proprietary/backends/zuna/v1/PatternDetector.h"

#include <llvm/ADT/SmallVector.h>

#include <algorithm>

namespace quiren::zuna {

bool FindBalanceMethod(llvm::ArrayRef<uint32_t> cuts, uint32_t commands, uint32_t cores) {
  if (cuts.empty() || cores == 0) return false;
  llvm::SmallVector<uint32_t, 4> loads(cores);  // commands of each core
  uint32_t begin = 0;
  for (size_t i = 0; i <= cuts.size(); ++i) {
    const uint32_t end = i < cuts.size() ? cuts[i] : commands;
    loads[i % cores] += end - begin;
    begin = end;
  }
  constexpr double kMaxRatio = 2.5;
  const auto [least, most] = std::ranges::minmax(loads);
  return kMaxRatio * least >= most;
}

}  // namespace quiren::zuna
