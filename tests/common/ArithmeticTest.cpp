#include <gtest/gtest.h>

#include <cmath>
#include <cstdint>

#include "common/Arithmetic.h"

namespace quiren {
namespace {

// A CPU may end the process when it divides by 0, or INT32_MIN by -1, whose result is out of range.
TEST(Arithmetic, DivisionNeverEndsTheProcess) {
  EXPECT_EQ(DivOrZero(7u, 0), 0u);
  EXPECT_EQ(DivOrZero(-7, 2), -3);
  EXPECT_EQ(DivOrZero(INT32_MIN, -1), INT32_MIN);
}

// C++ leaves the conversion of a float undefined if the integer type can't hold the result.
TEST(Arithmetic, FloatsOutOfRangeBecomeTheNearestInteger) {
  EXPECT_EQ(SaturatingCast<uint32_t>(-1.5f), 0u);
  // The highest float below 2^32 still fits. The next one is 2^32.
  EXPECT_EQ(SaturatingCast<uint32_t>(4294967040.0f), 4294967040u);
  EXPECT_EQ(SaturatingCast<uint32_t>(4294967296.0f), UINT32_MAX);

  EXPECT_EQ(SaturatingCast<int32_t>(-3.0e9), INT32_MIN);
  EXPECT_EQ(SaturatingCast<int32_t>(2147483647.0), INT32_MAX);  // is INT32_MAX, and fits
  EXPECT_EQ(SaturatingCast<int64_t>(HUGE_VALF), INT64_MAX);
  EXPECT_EQ(SaturatingCast<int32_t>(std::nanf("")), 0);  // NaN has no nearest integer
}

}  // namespace
}  // namespace quiren
