/*
 * Checks how a real factor becomes an integer multiplier and a right shift, so that factor =
 * multiplier * 2^-shift, and which factor gets a second form.
 */
#include <gtest/gtest.h>

#include <cmath>

#include "proprietary/backends/zuna/QuantizeMultiplier.h"

namespace quiren::zuna {

void PrintTo(const QuantizedMultiplier& value, std::ostream* os) {
  *os << value.multiplier << " >> " << value.shift;
}

namespace {

TEST(QuantizeMultiplier, SplitsFactors) {
  constexpr int32_t kHalf = 1 << 30, kThreeQuarters = 3 << 29;
  // 0.99999999999 * 2^31 rounds to 2^31, which int32_t can't hold. So the multiplier is 2^30, and
  // the shift falls from 31 to 30, which a least shift of 31 rules out.
  const struct {
    double factor;
    int32_t leastShift;
    QuantizedMultiplier expected;
  } cases[] = {
      {0, 0, {0, 0}},
      {0.75, 31, {kThreeQuarters, 31}},
      {1.5, 30, {kThreeQuarters, 30}},
      {1.5, 31, {0, 0}},  // too large
      {-0.5, 31, {-kHalf, 31}},
      {0.99999999999, 30, {kHalf, 30}},  // rounds up to 1
      {-0.99999999999, 30, {-kHalf, 30}},
      {0.99999999999, 31, {0, 0}},
      {0x1p-40, 31, {kHalf, 70}},
      {INFINITY, 0, {0, 0}},
      {NAN, 0, {0, 0}},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(QuantizeMultiplier(c.factor, c.leastShift), c.expected) << c.factor;
  }
}

TEST(QuantizeMultiplier, OnlyOneHalfHasAnotherForm) {
  const auto adjust = [](double factor) {
    return AdjustMultiplierForQuarterRange(factor, QuantizeMultiplier(factor));
  };
  // INT32_MAX * 2^-32 is just below 0.5. The negative factor -0.5 keeps its usual form.
  EXPECT_EQ(adjust(0.5), (QuantizedMultiplier{0x7FFFFFFF, 32}));
  for (double factor : {0.0, 0.25, 0.375, 0.500001, 1.0, -0.5}) {
    EXPECT_EQ(adjust(factor), QuantizeMultiplier(factor)) << factor;
  }
}

}  // namespace
}  // namespace quiren::zuna
