#include <gmock/gmock.h>

#include <cmath>
#include <limits>

#include "proprietary/backends/vpu/FixedPoint.h"

namespace quiren::vpu {
namespace {

constexpr double kInfinity = std::numeric_limits<double>::infinity();
const double kJustBelowOne = std::nextafter(1.0, 0);

// Here, FixedPoint{multiplier, shift} stands for multiplier * 2^-31, shifted to the left by `shift`
// bits. So a multiplier of 1 << 30 is a half, and 3 << 29 is 0.75.
TEST(VpuFixedPointTest, FactorsBecomeAMultiplierAndAShift) {
  EXPECT_EQ(QuantizeMultiplier(0), (FixedPoint{0, 0}));
  EXPECT_EQ(QuantizeMultiplier(0.5), (FixedPoint{1 << 30, 0}));
  EXPECT_EQ(QuantizeMultiplier(1), (FixedPoint{1 << 30, 1}));
  EXPECT_EQ(QuantizeMultiplier(-0.1875), (FixedPoint{-(3 << 29), -2}));    // -0.75 / 4
  EXPECT_EQ(QuantizeMultiplier(kJustBelowOne), (FixedPoint{1 << 30, 1}));  // rounded up to 1
  EXPECT_EQ(QuantizeMultiplier(kInfinity), std::nullopt);
  EXPECT_EQ(QuantizeMultiplier(std::nan("")), std::nullopt);
}

TEST(VpuFixedPointTest, FactorsOnTheWrongSideOfOneAreRefused) {
  // Here `shift` is a shift to the right. kJustBelowOne is refused, since it is rounded up to 1.
  EXPECT_EQ(QuantizeMultiplierSmallerThanOne(0.1875), (FixedPoint{3 << 29, 2}));
  EXPECT_EQ(QuantizeMultiplierSmallerThanOne(0), (FixedPoint{0, 0}));
  for (const double factor : {1.0, kJustBelowOne, -0.5, kInfinity, std::nan("")}) {
    EXPECT_EQ(QuantizeMultiplierSmallerThanOne(factor), std::nullopt) << factor;
  }

  // Here it is a shift to the left: 128 is a half, shifted by 8 bits.
  EXPECT_EQ(QuantizeMultiplierGreaterThanOne(128), (FixedPoint{1 << 30, 8}));
  for (const double factor : {1.0, 0.0, kInfinity, std::nan("")}) {
    EXPECT_EQ(QuantizeMultiplierGreaterThanOne(factor), std::nullopt) << factor;
  }

  // The factor of a convolution is filter scale * input scale / output scale, here 1/16. That is a
  // half, shifted to the right by 3 bits. With an output scale of 0, the factor is infinite, so
  // it is refused.
  EXPECT_EQ(QuantizeConvolutionMultiplier(0.5f, 0.25f, 2.0f), (FixedPoint{1 << 30, 3}));
  EXPECT_EQ(QuantizeConvolutionMultiplier(0.5f, 0.25f, 0), std::nullopt);
}

// The bounds of an activation are quantised: bound / scale + zero point, but at least 0 and at most
// 255. A ReLU1 has the bounds -1 and 1, and a ReLU6 0 and 6. A sigmoid has none.
TEST(VpuFixedPointTest, ActivationRangeStaysWithin8Bits) {
  EXPECT_EQ(ComputeActivationRange(/*scale=*/0.1, Activation::kReLU1, /*zeroPoint=*/128),
            (ActivationRange{118, 138}));
  EXPECT_EQ(ComputeActivationRange(0.001, Activation::kReLU1, 128), (ActivationRange{0, 255}));
  EXPECT_EQ(ComputeActivationRange(0.1, Activation::kReLU6, -3), (ActivationRange{0, 57}));
  EXPECT_EQ(ComputeActivationRange(0.1, Activation::kSigmoid, 128), (ActivationRange{0, 255}));
  EXPECT_EQ(ComputeActivationRange(0.1, Activation::kNone, 128), (ActivationRange{0, 255}));
}

}  // namespace
}  // namespace quiren::vpu
