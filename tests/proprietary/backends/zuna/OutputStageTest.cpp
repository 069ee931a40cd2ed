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

// Returns the multiplier that turns sums into 8-bit results: factor * 1 / 1.
IntRequantMultiplier MakeInt(TargetId::Kind target, float factor, int32_t zeroPoint = 0,
                             bool perChannel = false) {
  return {target, DataType::Int8Asymmetric, zeroPoint, perChannel, factor, 1, 1};
}

TEST(RequantMultiplier, SplitsFactorsIntoMultiplierAndShift) {
  constexpr int32_t kHalf = 1 << 30;  // multipliers count in steps of 2^-31
  const struct {
    TargetId::Kind target;
    float factor;
    int32_t multiplier, shift;
    bool isValid;
  } cases[] = {
      {TargetId::ZUNA_1_5, 0, 0, 0, true},
      {TargetId::ZUNA_1_5, 0.75f, 3 << 29, 0, true},
      {TargetId::ZUNA_1_5, 0.125f, kHalf, 2, true},
      {TargetId::ZUNA_1_5, 0x1p-40f, 1 << 22, 31, true},
      {TargetId::ZUNA_1_5, 4, std::numeric_limits<int32_t>::max(), -1, false},  // only below 1
      {TargetId::ZUNA_2_0, 4, kHalf, -3, true},
      {TargetId::ZUNA_2_0, 64, kHalf, -7, true},  // the largest power of 2 for 8-bit results
      {TargetId::ZUNA_2_0, 128, kHalf, -8, false},
      {TargetId::ZUNA_2_0, 1e30f, std::numeric_limits<int32_t>::max(), -16, false},
      {TargetId::ZUNA_2_0, 1e-30f, kHalf / 2, 31, true},
      {TargetId::ZUNA_2_0, -1, 0, 0, false},
      {TargetId::ZUNA_2_0, kInfinity, 0, 0, false},
      {TargetId::ZUNA_2_0, std::nanf(""), 0, 0, false},
  };
  for (const auto& c : cases) {
    const IntRequantMultiplier multiplier = MakeInt(c.target, c.factor);
    EXPECT_THAT(multiplier.GetEncoding(), ElementsAre(c.multiplier, c.shift, 0)) << c.factor;
    EXPECT_EQ(multiplier.IsValid(), c.isValid) << c.factor;
  }
}

// The factor is multiplier * 2^(-31 - shift).
TEST(RequantMultiplier, MultiplierAndShiftGiveTheFactorAgain) {
  for (float factor = 1e-7f; factor < 1; factor *= 1.37f) {
    const auto multiplier = MakeInt(TargetId::ZUNA_1_5, factor);
    EXPECT_TRUE(multiplier.IsValid());
    EXPECT_NEAR(std::ldexp(multiplier.GetMultiplier(), -31 - multiplier.GetShift()) / factor, 1,
                1e-8);
  }
}

TEST(RequantMultiplier, ZeroPointsMustFitTheOutput) {
  EXPECT_TRUE(MakeInt(TargetId::ZUNA_1_5, 0.5f, 127).IsValid());
  EXPECT_FALSE(MakeInt(TargetId::ZUNA_1_5, 0.5f, 128).IsValid());
}

// Factors of 8-bit results have to be below 2^7, as above, those of 16-bit results below 2^15.
TEST(RequantMultiplier, TakesLargerFactorsFor16BitResults) {
  const auto fits = [](float factor) {
    return IntRequantMultiplier(TargetId::ZUNA_2_0, DataType::Int16Symmetric, 0, false, factor, 1,
                                1)
        .IsValid();
  };
  EXPECT_TRUE(fits(0x1p14f));
  EXPECT_FALSE(fits(0x1p15f));
}

// Integers become floats in two steps. The factor of the second one is 2^exponent here.
TEST(RequantMultiplier, LimitsTheSecondFactorOfFloatResults) {
  const auto fits = [](TargetId::Kind target, int exponent) {
    const float c = std::ldexp(1.0f, exponent + 1);
    return TwoStageRequantMultiplier(target, c / 2, 1, c, false).IsValid();
  };
  EXPECT_TRUE(fits(TargetId::ZUNA_2_0, 63));
  EXPECT_FALSE(fits(TargetId::ZUNA_2_0, 64));
  EXPECT_TRUE(fits(TargetId::ZUNA_1_7, 80));
  EXPECT_FALSE(fits(TargetId::ZUNA_1_7, 81));
}

TEST(RequantMultiplier, EncodesFactorsOfFloatResults) {
  EXPECT_THAT(FloatRequantMultiplier(DataType::Float16, 0, 1, 1, 2).GetEncoding(),
              ElementsAre(1 << 30, 151, 0));
  EXPECT_THAT(FloatRequantMultiplier(DataType::Float16, 0, 0x1p-64f, 1, 0x1p64f).GetEncoding(),
              ElementsAre(1 << 29, 276, 0));
  // The largest factor, 2^128, needs a mantissa of 2, and becomes the largest one below that.
  const FloatRequantMultiplier largest(DataType::Int8Symmetric, 0, 1, 0x1p2f, 0x1p-126f);
  EXPECT_TRUE(largest.IsValid());
  EXPECT_EQ(largest.GetMultiplier(), std::numeric_limits<int32_t>::max());
  EXPECT_FALSE(FloatRequantMultiplier(DataType::Float16, 0, 1, 1, 0).IsValid());
  // 0.5 = 2^-1 * 1 is the first step, 1 = 2^0 * 1 the second.
  const TwoStageRequantMultiplier twoStage(TargetId::ZUNA_1_5, 1, 0.25f, 1, false);
  EXPECT_TRUE(twoStage.IsValid());
  EXPECT_THAT(twoStage.GetEncoding(), ElementsAre(1 << 30, 26, 1));
  for (float scale : {0.0f, -1.0f, kInfinity}) {
    EXPECT_FALSE(TwoStageRequantMultiplier(TargetId::ZUNA_1_5, 1, scale, 1, false).IsValid());
    EXPECT_FALSE(TwoStageRequantMultiplier(TargetId::ZUNA_2_0, 1, scale, 1, true).IsValid());
  }
}

TEST(OutputStage, RefusesALayerWhenTheFactorOfOneChannelIsInvalid) {
  const qir::Shape input(DataType::UInt8Asymmetric, {1, 1, 1, 2}, 0.5f, 128);
  const qir::Shape output(DataType::UInt8Asymmetric, {1, 1, 1, 2}, 0.5f, 128);
  const float good[] = {0.5f, 0.25f}, bad[] = {0.5f, -0.25f};
  const auto check = [&](llvm::ArrayRef<float> scales) {
    const qir::Shape filter(DataType::Int8Symmetric, {2, 1, 1, 2}, qir::QuantInfo(scales, {}));
    return CanScaleSums(TargetId::ZUNA_1_7, input, filter, output) &&
           CheckTwoStageRequant(TargetId::ZUNA_1_7, input, filter);
  };
  EXPECT_TRUE(check(good));
  EXPECT_FALSE(check(bad));
}

TEST(OutputStage, GenerationsBeforeZuna20TakeOnlyFactorsBelow1) {
  const auto check = [](float factor, TargetId::Kind target = TargetId::ZUNA_1_7) {
    return AreConvShiftsInRange(target, 1, {0.5f, factor}, 1);
  };
  EXPECT_TRUE(check(0.99f));
  EXPECT_FALSE(check(1));
  EXPECT_TRUE(check(1, TargetId::ZUNA_2_0));
  EXPECT_TRUE(check(1e-30f));
  EXPECT_TRUE(check(0));
  EXPECT_FALSE(check(std::nanf("")));
}

// Sums of 16-bit products can need more than 32 bits. The accelerator has up to 8 more.
TEST(OutputStage, TellsHowManyExtraBitsSumsOf16BitProductsNeed) {
  // The sum for a result of 1 is `unit`.
  const auto getBits = [](DataType result, float unit, uint32_t reserve = 0) {
    const qir::Shape input(DataType::Int16Symmetric, {1}, 1 / unit),
        filter(DataType::Int16Symmetric, {1}, 1);
    const auto bits = ComputeAccumulatorExtraBits(input, filter, {result, {1}, 1}, reserve);
    return std::pair(bits.overflows, bits.extraBits);
  };
  constexpr auto kWide = DataType::Int16Symmetric;
  EXPECT_EQ(getBits(kWide, 0x1p14f), std::pair(false, 0u));  // 31 bits
  EXPECT_EQ(getBits(kWide, 0x1p14f, 1), std::pair(false, 1u));
  EXPECT_EQ(getBits(kWide, 0x1p14f, 3), std::pair(false, 2u));
  EXPECT_EQ(getBits(kWide, 0x1p15f), std::pair(false, 1u));
  EXPECT_EQ(getBits(kWide, 0x1p23f), std::pair(false, 8u));
  EXPECT_EQ(getBits(kWide, 0x1p24f), std::pair(true, 8u));
  // Other types of results have other ranges.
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
  // Half precision has 11 significant bits. Results below 128 may be off by as much as 128.
  const auto getUnit = [](size_t, float expected) {
    return 0x1p-10f * std::max(std::abs(expected), 128.0f);
  };
  EXPECT_LE(Compare(test::zuna_run::CompileAndRun(graph), getUnit), 1.01f);
}

INSTANTIATE_TEST_SUITE_P(Generations, HalfPrecisionTest, test::zuna_run::kPhones);
INSTANTIATE_TEST_SUITE_P(Latest, HalfPrecisionTest,
                         testing::Values(std::pair(TargetId::ZUNA_3_0, 3000000)));

}  // namespace
}  // namespace quiren::zuna
