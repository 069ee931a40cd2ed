#include <gtest/gtest.h>

#include <iterator>

#include "proprietary/backends/zuna/weights/ByteCount.h"

namespace quiren::zuna {
namespace {

TEST(ByteCount, FindsLowerBytesWhereverTheyLie) {
  const uint16_t units[] = {0x107, 0, 0x207, 7, 0, 0xFF07, 0, 0, 0, 0x700, 0x307};
  EXPECT_EQ(CountMostFrequentLowByte(units, std::size(units)), 6u);     // 0
  EXPECT_EQ(CountMostFrequentLowByte(units, std::size(units), 4), 5u);  // 7
}

}  // namespace
}  // namespace quiren::zuna
