#include <gtest/gtest.h>

#include <iterator>

#include "proprietary/backends/zuna/weights/ByteCount.h"

namespace quiren::zuna {
namespace {

TEST(ByteCount, CountsTheMostFrequentLowerByte) {
  const uint16_t units[] = {0x107, 0, 0x207, 7, 0, 0xFF07, 0, 0, 0, 0x700, 0x307};
  // 0 is there six times, 7 five times.
  EXPECT_EQ(CountMostFrequentLowByte(units, std::size(units)), 6u);
  EXPECT_EQ(CountMostFrequentLowByte(units, std::size(units), /*paddingZeros=*/4), 5u);
}

}  // namespace
}  // namespace quiren::zuna
