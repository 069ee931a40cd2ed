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

// A factor is stored as multiplier * 2^(-shift). For example, 0.75 is (3 << 29) * 2^-31.
TEST(QuantizedMultiplier, HoldsAFactorAsMultiplierAndShift) {
  // `leastShift` is the smallest shift that the accelerator supports. A factor that needs a smaller
  // one is too large, and becomes 0.
  EXPECT_EQ(QuantizeMultiplier(0.75, /*leastShift=*/31), (Multiplier{3 << 29, 31}));
  EXPECT_EQ(QuantizeMultiplier(1.5, /*leastShift=*/19), (Multiplier{3 << 29, 30}));
  EXPECT_EQ(QuantizeMultiplier(1.5, /*leastShift=*/31), Multiplier());

  EXPECT_EQ(QuantizeMultiplier(-0.5), (Multiplier{-(1 << 30), 31}));
  EXPECT_EQ(QuantizeMultiplier(0.99999999999), (Multiplier{1 << 30, 30}));  // rounded to 1
  EXPECT_EQ(QuantizeMultiplier(INFINITY), Multiplier());
  EXPECT_EQ(QuantizeMultiplier(NAN), Multiplier());

  // Commands that multiply two 8-bit operands hold 0.5 as INT32_MAX * 2^-32, not as 2^30 * 2^-31.
  // Other factors, such as 0.375, stay as they are.
  const auto adjust = [](double factor) {
    return AdjustMultiplierForQuarterRange(factor, QuantizeMultiplier(factor, /*leastShift=*/19));
  };
  EXPECT_EQ(adjust(0.5), (Multiplier{INT32_MAX, 32}));
  EXPECT_EQ(adjust(0.375), (Multiplier{3 << 29, 32}));
}

// The accelerator always shifts by some bits, 19 or 11 here, and a command says how many more. Its
// field for that has 5 bits, so it holds up to 31.
TEST(QuantizedMultiplier, FitsShiftsIntoTheirField) {
  const int32_t half = 1 << 30;
  // 55 - 19 is 36. That is 5 more than 31, so the multiplier is shifted by 5 bits instead.
  EXPECT_EQ((Multiplier{half, 55}.FitShift(19)), (Multiplier{half >> 5, 31}));
  EXPECT_EQ((Multiplier{half, 19}.FitShift(19)), (Multiplier{half, 0}));
  EXPECT_EQ((Multiplier{half, 10}.FitShift(19)), (Multiplier{half, 0}));  // 10 - 19 is negative
  EXPECT_EQ((Multiplier{half, 32}.FitShift(11)), (Multiplier{half, 32 - 11}));
  // So small a factor loses all bits of its multiplier but the sign.
  EXPECT_EQ((Multiplier{-half, 200}.FitShift(11)), (Multiplier{-1, 31}));
}

}  // namespace
}  // namespace quiren::zuna
