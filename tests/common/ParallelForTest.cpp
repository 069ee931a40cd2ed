#include <gtest/gtest.h>

#include <new>
#include <thread>
#include <vector>

#include "common/ParallelFor.h"

namespace quiren {
namespace {

TEST(ParallelFor, CallsTheFunctionOnceForEachIndexBeforeItReturns) {
  for (size_t count : {0, 1, 2, 1000}) {
    std::vector<int> calls(count);  // how often the function was called for each index
    ParallelFor(count, [&](size_t i) { ++calls[i]; });
    EXPECT_EQ(calls, std::vector<int>(count, 1));

    // The other overload gets the number of bytes that each call works on, here 1 MiB. It starts
    // threads only if there are enough bytes, as there are for 1000 calls.
    const std::vector<uint64_t> bytes(count, 1 << 20);
    ParallelFor(bytes, [&](size_t i) { ++calls[i]; });
    EXPECT_EQ(calls, std::vector<int>(count, 2));  // the second call for each index
  }
}

TEST(ParallelFor, StartsNoThreadForAFewBytes) {
  const auto caller = std::this_thread::get_id();
  const std::vector<uint64_t> bytes(1000, 1);  // a thousand calls, which work on one byte each
  ParallelFor(bytes, [&](size_t) { EXPECT_EQ(std::this_thread::get_id(), caller); });
}

// Every second call throws an exception, on whichever thread it runs. The caller gets one of them.
TEST(ParallelFor, ThrowsTheExceptionOfACall) {
  const auto fail = [](size_t i) {
    if (i % 2 == 1) throw std::bad_alloc();
  };
  EXPECT_THROW(ParallelFor(1000, fail), std::bad_alloc);
}

}  // namespace
}  // namespace quiren
