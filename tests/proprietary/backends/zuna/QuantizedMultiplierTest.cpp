#include <gtest/gtest.h>

#include <cmath>
#include <ostream>

#include "proprietary/backends/zuna/QuantizedMultiplier.h"

namespace quiren::zuna {

// Lets GoogleTest print the values of a failed comparison.
void PrintTo(const QuantizedMultiplier& value, std::ostream* os) {
  *os << value.multiplier << " * 2^-" << value.shift;
}

namespace {

using Multiplier = QuantizedMultiplier;

// The second argument is the smallest shift that a stage can hold. Factors that need a smaller one
// are too large for it, and become 0.
TEST(QuantizedMultiplier, HoldsAFactorAsMultiplierAndShift) {
  EXPECT_EQ(QuantizeMultiplier(0.75, 31), (Multiplier{3 << 29, 31}));
  EXPECT_EQ(QuantizeMultiplier(1.5, 19), (Multiplier{3 << 29, 30}));
  EXPECT_EQ(QuantizeMultiplier(1.5, 31), Multiplier());
  EXPECT_EQ(QuantizeMultiplier(-0.5), (Multiplier{-(1 << 30), 31}));
  EXPECT_EQ(QuantizeMultiplier(0.99999999999), (Multiplier{1 << 30, 30}));
  EXPECT_EQ(QuantizeMultiplier(INFINITY), Multiplier());
  EXPECT_EQ(QuantizeMultiplier(NAN), Multiplier());

  // 0.5 gets a multiplier with one bit more, as 0.375 has it already.
  const auto adjust = [](double factor) {
    return AdjustMultiplierForQuarterRange(factor, QuantizeMultiplier(factor, 19));
  };
  EXPECT_EQ(adjust(0.5), (Multiplier{INT32_MAX, 32}));
  EXPECT_EQ(adjust(0.375), (Multiplier{3 << 29, 32}));
}

// The field has 5 bits, and the stage adds 19 or 11 by itself. A factor that is too small for the
// largest shift, 31, loses bits of its multiplier.
TEST(QuantizedMultiplier, FitsShiftsIntoTheirField) {
  const int32_t half = 1 << 30;
  EXPECT_EQ((Multiplier{half, 55}.FitShift(19)), (Multiplier{half >> 5, 31}));
  EXPECT_EQ((Multiplier{half, 19}.FitShift(19)), (Multiplier{half, 0}));
  EXPECT_EQ((Multiplier{half, 10}.FitShift(19)), (Multiplier{half, 0}));
  EXPECT_EQ((Multiplier{half, 32}.FitShift(11)), (Multiplier{half, 21}));
  EXPECT_EQ((Multiplier{-half, 200}.FitShift(11)), (Multiplier{-1, 31}));
}

}  // namespace
}  // namespace quiren::zuna
