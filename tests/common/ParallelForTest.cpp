#include <gtest/gtest.h>

#include <new>
#include <thread>
#include <vector>

#include "common/ParallelFor.h"

namespace quiren {
namespace {

TEST(ParallelFor, CallsTheFunctionOnceForEachIndexBeforeItReturns) {
  for (size_t count : {0, 1, 2, 1000}) {
    std::vector<int> calls(count);
    ParallelFor(count, [&](size_t i) { ++calls[i]; });
    EXPECT_EQ(calls, std::vector<int>(count, 1));
    ParallelFor(std::vector<uint64_t>(count, 1 << 20), [&](size_t i) { ++calls[i]; });
    EXPECT_EQ(calls, std::vector<int>(count, 2));
  }
}

TEST(ParallelFor, StartsNoThreadForAFewBytes) {
  const auto caller = std::this_thread::get_id();
  const std::vector<uint64_t> bytes(1000, 1);  // a thousand parts of one byte each
  ParallelFor(bytes, [&](size_t) { EXPECT_EQ(std::this_thread::get_id(), caller); });
}

TEST(ParallelFor, ThrowsTheExceptionOfACall) {
  const auto fail = [](size_t i) {
    if (i % 2 == 1) throw std::bad_alloc();
  };
  EXPECT_THROW(ParallelFor(1000, fail), std::bad_alloc);
}

}  // namespace
}  // namespace quiren
