#include <gmock/gmock.h>

#include <cmath>
#include <limits>

#include "proprietary/backends/zuna/OutputStage.h"
#include "proprietary/backends/zuna/RequantMultiplier.h"
#include "tests/support/ZunaRun.h"

namespace quiren::zuna {
namespace {

using compiler::TargetId;
using qir::DataType;
using testing::ElementsAre;

constexpr float kInfinity = std::numeric_limits<float>::infinity();

// Returns the multiplier that turns integer sums into signed 8-bit results. The scales of the
// input, the filter and the output are `factor`, 1 and 1, so that sums are multiplied by `factor`.
IntRequantMultiplier MakeIntMultiplier(TargetId::Kind target, float factor, int32_t zeroPoint = 0,
                                       bool perChannel = false) {
  return {target, DataType::Int8Asymmetric, zeroPoint, perChannel, factor, 1, 1};
}

// A command holds a factor as multiplier * 2^(-31 - shift).
TEST(RequantMultiplier, SplitsFactorsIntoMultiplierAndShift) {
  constexpr int32_t kHalf = 1 << 30;  // the multiplier that stands for 0.5, with a shift of 0
  const struct {
    TargetId::Kind target;
    float factor;
    int32_t multiplier, shift;
    bool isValid;
  } cases[] = {
      {TargetId::ZUNA_1_5, 0, 0, 0, true},
      {TargetId::ZUNA_1_5, 0.75f, 3 << 29, 0, true},  // 0.75 * 2^31
      {TargetId::ZUNA_1_5, 0.125f, kHalf, 2, true},
      {TargetId::ZUNA_1_5, 0x1p-40f, 1 << 22, 31, true},  // 31 is the largest shift
      {TargetId::ZUNA_1_5, 4, std::numeric_limits<int32_t>::max(), -1, false},  // only below 1
      {TargetId::ZUNA_2_0, 4, kHalf, -3, true},
      {TargetId::ZUNA_2_0, 64, kHalf, -7, true},  // the largest power of 2 for 8-bit results
      {TargetId::ZUNA_2_0, 128, kHalf, -8, false},
      // Far larger and smaller factors are limited: to nearly 2^16, and to 2^-33.
      {TargetId::ZUNA_2_0, 1e30f, std::numeric_limits<int32_t>::max(), -16, false},
      {TargetId::ZUNA_2_0, 1e-30f, kHalf / 2, 31, true},
      // Factors that are negative or not finite become 0.
      {TargetId::ZUNA_2_0, -1, 0, 0, false},
      {TargetId::ZUNA_2_0, kInfinity, 0, 0, false},
      {TargetId::ZUNA_2_0, std::nanf(""), 0, 0, false},
  };
  for (const auto& c : cases) {
    const IntRequantMultiplier multiplier = MakeIntMultiplier(c.target, c.factor);
    EXPECT_THAT(multiplier.GetEncoding(), ElementsAre(c.multiplier, c.shift, /*zeroPoint=*/0))
        << c.factor;
    EXPECT_EQ(multiplier.IsValid(), c.isValid) << c.factor;
  }
}

// The factor is multiplier * 2^(-31 - shift).
TEST(RequantMultiplier, MultiplierAndShiftGiveTheFactorAgain) {
  for (float factor = 1e-7f; factor < 1; factor *= 1.37f) {
    const auto multiplier = MakeIntMultiplier(TargetId::ZUNA_1_5, factor);
    EXPECT_TRUE(multiplier.IsValid());
    EXPECT_NEAR(std::ldexp(multiplier.GetMultiplier(), -31 - multiplier.GetShift()) / factor, 1,
                1e-8);
  }
}

// The output has signed 8-bit integers, which end at 127.
TEST(RequantMultiplier, ZeroPointsMustFitTheOutput) {
  EXPECT_TRUE(MakeIntMultiplier(TargetId::ZUNA_1_5, 0.5f, /*zeroPoint=*/127).IsValid());
  EXPECT_FALSE(MakeIntMultiplier(TargetId::ZUNA_1_5, 0.5f, /*zeroPoint=*/128).IsValid());
}

// On ZUNA 2.0, factors for 16-bit results must be below 2^15, and those for 8-bit results below
// 2^7.
TEST(RequantMultiplier, TakesLargerFactorsFor16BitResults) {
  const auto fits = [](float factor) {
    return IntRequantMultiplier(TargetId::ZUNA_2_0, DataType::Int16Symmetric, /*zeroPoint=*/0,
                                /*perChannel=*/false, /*inputScale=*/factor, /*filterScale=*/1,
                                /*outputScale=*/1)
        .IsValid();
  };
  EXPECT_TRUE(fits(0x1p14f));
  EXPECT_FALSE(fits(0x1p15f));
}

// To turn integer sums into floats, the accelerator multiplies them by two factors. The second one
// must be below 2^64 on ZUNA 2.0, and below 2^81 on older generations.
TEST(RequantMultiplier, LimitsTheSecondFactorOfFloatResults) {
  // Returns whether the target supports a second factor of 2^exponent. With these scales, the
  // factors are 0.5 and `middleScale` at first. The first one becomes 2^0, and the second one makes
  // up for that: it becomes middleScale / 2.
  const auto fits = [](TargetId::Kind target, int exponent) {
    const float middleScale = std::ldexp(1.0f, exponent + 1);
    return TwoStageRequantMultiplier(target, /*inputScale=*/middleScale / 2, /*filterScale=*/1,
                                     middleScale, /*isFilterScaleLast=*/false)
        .IsValid();
  };
  EXPECT_TRUE(fits(TargetId::ZUNA_2_0, 63));
  EXPECT_FALSE(fits(TargetId::ZUNA_2_0, 64));
  EXPECT_TRUE(fits(TargetId::ZUNA_1_7, 80));
  EXPECT_FALSE(fits(TargetId::ZUNA_1_7, 81));
}

// Convolutions with a float input or output encode their factors in other ways than those of
// integers.
TEST(RequantMultiplier, EncodesFactorsOfConvolutionsWithFloats) {
  // The last three arguments are the scales of input, filter and output. The factor is the product
  // of the first two, divided by the third: 0.5 = 2^30 * 2^-31 here, with a shift of 0. The
  // encoding has the multiplier, the shift + 151, and the zero point.
  EXPECT_THAT(FloatRequantMultiplier(DataType::Float16, 0, 1, 1, 2).GetEncoding(),
              ElementsAre(1 << 30, 151, 0));
  // 2^-128 = 2^29 * 2^(-31 - 126). A command holds at most 276, although 126 + 151 is 277.
  EXPECT_THAT(FloatRequantMultiplier(DataType::Float16, 0, 0x1p-64f, 1, 0x1p64f).GetEncoding(),
              ElementsAre(1 << 29, 276, 0));
  // The largest factor, 2^128, needs a mantissa of 2, and becomes the largest one below that.
  const FloatRequantMultiplier largest(DataType::Int8Symmetric, 0, 1, 0x1p2f, 0x1p-126f);
  EXPECT_TRUE(largest.IsValid());
  EXPECT_EQ(largest.GetMultiplier(), std::numeric_limits<int32_t>::max());
  // An output scale of 0 makes the factor infinite.
  EXPECT_FALSE(FloatRequantMultiplier(DataType::Float16, 0, 1, 1, 0).IsValid());

  // For a float output, there are two factors, of which the first is a power of two. A filter scale
  // of 0.25 gives 2^-1 and 0.5 = 2^30 * 2^(-30 - 1). The encoding has the multiplier of the second
  // factor, 27 - its shift, and the negated exponent of the first factor.
  const TwoStageRequantMultiplier twoStage(TargetId::ZUNA_1_5, /*inputScale=*/1,
                                           /*filterScale=*/0.25f, /*middleScale=*/1,
                                           /*isFilterScaleLast=*/false);
  EXPECT_TRUE(twoStage.IsValid());
  EXPECT_THAT(twoStage.GetEncoding(), ElementsAre(1 << 30, 27 - 1, 1));

  // No filter can have such a scale, whichever of the two factors contains it.
  for (float scale : {0.0f, -1.0f, kInfinity}) {
    EXPECT_FALSE(
        TwoStageRequantMultiplier(TargetId::ZUNA_1_5, 1, scale, 1, /*isFilterScaleLast=*/false)
            .IsValid());
    EXPECT_FALSE(
        TwoStageRequantMultiplier(TargetId::ZUNA_2_0, 1, scale, 1, /*isFilterScaleLast=*/true)
            .IsValid());
  }
}

TEST(OutputStage, RefusesALayerWhenTheFactorOfOneChannelIsInvalid) {
  const qir::Shape input(DataType::UInt8Asymmetric, {1, 1, 1, 2}, 0.5f, 128);
  const qir::Shape output(DataType::UInt8Asymmetric, {1, 1, 1, 2}, 0.5f, 128);
  const float good[] = {0.5f, 0.25f}, bad[] = {0.5f, -0.25f};
  // Returns whether the accelerator supports a filter with these scales, one for each output
  // channel.
  const auto check = [&](llvm::ArrayRef<float> scales) {
    const qir::Shape filter(DataType::Int8Symmetric, {2, 1, 1, 2}, qir::QuantInfo(scales, {}));
    return CanScaleSums(TargetId::ZUNA_1_7, input, filter, output) &&
           CheckTwoStageRequant(TargetId::ZUNA_1_7, input, filter);
  };
  EXPECT_TRUE(check(good));
  EXPECT_FALSE(check(bad));
}

TEST(OutputStage, GenerationsBeforeZuna20TakeOnlyFactorsBelow1) {
  // Checks a convolution with two output channels, whose sums are multiplied by 0.5 and `factor`.
  const auto check = [](float factor, TargetId::Kind target = TargetId::ZUNA_1_7) {
    return AreConvShiftsInRange(target, /*inputScale=*/1, /*filterScales=*/{0.5f, factor},
                                /*outputScale=*/1);
  };
  EXPECT_TRUE(check(0.99f));
  EXPECT_FALSE(check(1));
  EXPECT_TRUE(check(1, TargetId::ZUNA_2_0));
  EXPECT_TRUE(check(1e-30f));
  EXPECT_TRUE(check(0));
  EXPECT_FALSE(check(std::nanf("")));
}

// Sums of 16-bit products can need more than 32 bits. The accelerator has up to 8 more. How many
// bits a sum needs follows from the largest result that the output can hold.
TEST(OutputStage, TellsHowManyExtraBitsSumsOf16BitProductsNeed) {
  // Returns whether the sums need more than 40 bits, and how many extra bits they get. The sum for
  // a result of 1 is `unit`. `reserve` is added to the number of bits if that is below 32.
  const auto getBits = [](DataType result, float unit, uint32_t reserve = 0) {
    const qir::Shape input(DataType::Int16Symmetric, {1}, 1 / unit),
        filter(DataType::Int16Symmetric, {1}, 1);
    const auto bits = ComputeAccumulatorExtraBits(input, filter, {result, {1}, 1}, reserve);
    return std::pair(bits.overflows, bits.extraBits);
  };
  constexpr auto kWide = DataType::Int16Symmetric;
  // 16-bit results reach 2^15, so the largest sum is 2^15 * 2^14 = 2^29. That needs 31 bits, with
  // one for the sign. Sums that need exactly 32 bits get 33.
  EXPECT_EQ(getBits(kWide, 0x1p14f), std::pair(false, 0u));                 // 31 bits
  EXPECT_EQ(getBits(kWide, 0x1p14f, /*reserve=*/1), std::pair(false, 1u));  // 31 + 1, so 33
  EXPECT_EQ(getBits(kWide, 0x1p14f, /*reserve=*/3), std::pair(false, 2u));  // 31 + 3
  EXPECT_EQ(getBits(kWide, 0x1p15f), std::pair(false, 1u));                 // 32, so 33
  EXPECT_EQ(getBits(kWide, 0x1p23f), std::pair(false, 8u));                 // 40
  EXPECT_EQ(getBits(kWide, 0x1p24f), std::pair(true, 8u));                  // 41, more than 40
  // Other results have other ranges: the largest is 255 for 8 bits, and 65,504 in half precision.
  EXPECT_EQ(getBits(DataType::UInt8Asymmetric, 0x1.8p24f), std::pair(false, 2u));
  EXPECT_EQ(getBits(DataType::Float16, 0x1.8p20f), std::pair(false, 6u));
  EXPECT_EQ(getBits(DataType::Float16, 0x1p24f), std::pair(true, 8u));
}

class HalfPrecisionTest : public test::zuna_run::ZunaPhoneTest {};

TEST_P(HalfPrecisionTest, HoldsLargeSumsOf16BitProducts) {
  constexpr float kWeight = 8780;  // 8 products come close to 65,504, where half precision ends
  test::ZunaGraph graph(DataType::Int16Symmetric, target);
  qir::Tensor* x = graph.AddInput({1, 32, 32, 8});
  qir::Tensor* filter =
      graph.MakeConstant(graph.Type({16, 1, 1, 8}, kWeight), [](size_t) { return kWeight; });
  graph.AddOutput(graph.Add<qir::Conv2DLayer>({DataType::Float16, {1, 32, 32, 16}},
                                              {x, filter, graph.MakeBias(x, filter, 16)},
                                              NNSize{1, 1}, NNPadding{}, NNSize{1, 1}));
  // Half precision has 11 significant bits, so a result may be off by 2^-10 of its size. Results
  // below 128 may be off by as much as a result of 128, that is, by 1/8.
  const auto getUnit = [](size_t, float expected) {
    return 0x1p-10f * std::max(std::abs(expected), 128.0f);
  };
  EXPECT_LE(Compare(test::zuna_run::CompileAndRun(graph), getUnit), 1.01f);
}

INSTANTIATE_TEST_SUITE_P(Generations, HalfPrecisionTest, test::zuna_run::kPhones);
INSTANTIATE_TEST_SUITE_P(Latest, HalfPrecisionTest,
                         testing::Values(std::pair(TargetId::ZUNA_3_0, /*version=*/3000000)));

}  // namespace
}  // namespace quiren::zuna
