#include <gmock/gmock.h>

#include <cmath>
#include <limits>

#include "proprietary/backends/vpu/FixedPoint.h"

namespace quiren::vpu {
namespace {

constexpr double kInfinity = std::numeric_limits<double>::infinity();
const double kJustBelowOne = std::nextafter(1.0, 0);

TEST(VpuFixedPointTest, FactorsBecomeAMultiplierAndAShift) {
  EXPECT_EQ(QuantizeMultiplier(0), (FixedPoint{0, 0}));
  EXPECT_EQ(QuantizeMultiplier(0.5), (FixedPoint{1 << 30, 0}));
  EXPECT_EQ(QuantizeMultiplier(1), (FixedPoint{1 << 30, 1}));
  EXPECT_EQ(QuantizeMultiplier(-0.1875), (FixedPoint{-(3 << 29), -2}));
  EXPECT_EQ(QuantizeMultiplier(kJustBelowOne), (FixedPoint{1 << 30, 1}));
  EXPECT_EQ(QuantizeMultiplier(kInfinity), std::nullopt);
  EXPECT_EQ(QuantizeMultiplier(std::nan("")), std::nullopt);
}

TEST(VpuFixedPointTest, FactorsOnTheWrongSideOfOneAreRefused) {
  EXPECT_EQ(QuantizeMultiplierSmallerThanOne(0.1875), (FixedPoint{3 << 29, 2}));
  EXPECT_EQ(QuantizeMultiplierSmallerThanOne(0), (FixedPoint{0, 0}));
  for (const double factor : {1.0, kJustBelowOne, -0.5, kInfinity, std::nan("")}) {
    EXPECT_EQ(QuantizeMultiplierSmallerThanOne(factor), std::nullopt) << factor;
  }
  EXPECT_EQ(QuantizeMultiplierGreaterThanOne(128), (FixedPoint{1 << 30, 8}));
  for (const double factor : {1.0, 0.0, kInfinity, std::nan("")}) {
    EXPECT_EQ(QuantizeMultiplierGreaterThanOne(factor), std::nullopt) << factor;
  }
  EXPECT_EQ(QuantizeConvolutionMultiplier(0.5f, 0.25f, 2.0f), (FixedPoint{1 << 30, 3}));
  EXPECT_EQ(QuantizeConvolutionMultiplier(0.5f, 0.25f, 0), std::nullopt);
}

TEST(VpuFixedPointTest, ActivationRangeStaysWithin8Bits) {
  EXPECT_EQ(ComputeActivationRange(0.1, Activation::kReLU1, 128), (ActivationRange{118, 138}));
  EXPECT_EQ(ComputeActivationRange(0.001, Activation::kReLU1, 128), (ActivationRange{0, 255}));
  EXPECT_EQ(ComputeActivationRange(0.1, Activation::kReLU6, -3), (ActivationRange{0, 57}));
  EXPECT_EQ(ComputeActivationRange(0.1, Activation::kSigmoid, 128), (ActivationRange{0, 255}));
  EXPECT_EQ(ComputeActivationRange(0.1, Activation::kNone, 128), (ActivationRange{0, 255}));
}

}  // namespace
}  // namespace quiren::vpu
