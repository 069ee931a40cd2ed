#include <gtest/gtest.h>

#include <iterator>

#include "proprietary/backends/zuna/weights/ByteCount.h"

namespace quiren::zuna {
namespace {

TEST(ByteCount, CountsTheMostFrequentLowerByte) {
  const uint16_t units[] = {0x107, 0, 0x207, 7, 0, 0xFF07, 0, 0, 0, 0x700, 0x307};
  // The low byte is 0 in six units, one of which is 0x700, and 7 in five units.
  EXPECT_EQ(CountMostFrequentLowByte(units, std::size(units)), 6u);
  // Without four zeros that are padding, only two units with the low byte 0 are left, so 7 wins.
  EXPECT_EQ(CountMostFrequentLowByte(units, std::size(units), /*paddingZeros=*/4), 5u);
}

}  // namespace
}  // namespace quiren::zuna
