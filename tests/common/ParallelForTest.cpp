#include "common/ParallelFor.h"

#include <gtest/gtest.h>

#include <vector>

namespace quiren {
namespace {

TEST(ParallelFor, DoesEachOnceBeforeItReturns) {
  for (size_t count : {0, 1, 2, 1000}) {
    std::vector<int> calls(count);
    ParallelFor(count, [&](size_t i) { ++calls[i]; });
    EXPECT_EQ(calls, std::vector<int>(count, 1));
  }
}

}  // namespace
}  // namespace quiren
