#include <gtest/gtest.h>

#include <vector>

#include "proprietary/backends/zuna/v1/PatternDetector.h"

namespace quiren::zuna {
namespace {

// A list of commands is cut in front of some of them, and the pieces go to the cores in turn. That
// is balanced when no core has more than 2.5 times as many commands as another.
TEST(PatternDetector, TellsWhetherCutsGiveAllCoresEnoughToDo) {
  const struct {
    std::vector<uint32_t> cuts;
    uint32_t commands, cores;
    bool isBalanced;
  } cases[] = {
      // The comments say how many commands each core gets.
      {{2, 4, 6}, 8, 2, true},    // 4 and 4
      {{1}, 20, 2, false},        // 1 and 19
      {{2}, 7, 2, true},          // 2 and 5, which is 2.5 times as many
      {{10}, 10, 3, false},       // 10, 0 and 0
      {{3, 6, 9}, 12, 3, true},   // 6, 3 and 3
      {{3, 6, 9}, 15, 3, false},  // 9, 3 and 3
      {{}, 8, 1, false},          // without cuts, the function always returns false
  };
  for (const auto& c : cases) {
    EXPECT_EQ(FindBalanceMethod(c.cuts, c.commands, c.cores), c.isBalanced)
        << c.cuts.size() << " cuts, " << c.commands << " commands, " << c.cores << " cores";
  }
}

}  // namespace
}  // namespace quiren::zuna
