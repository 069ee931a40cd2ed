#include <gmock/gmock.h>

#include "proprietary/backends/zuna/weights/ChannelTables.h"
#include "proprietary/backends/zuna/weights/ConvolutionTables.h"
#include "proprietary/backends/zuna/weights/LookupTable.h"
#include "tests/support/LayerText.h"

namespace quiren::zuna::V1_X {
namespace {

using testing::ElementsAre;

// The tables of constants that commands read beside their operands.
//
// Make() creates a layer from a text with its operands, "->" and its result. "i8s[1,2]*0.25" is a
// tensor of the type Int8Symmetric with the shape 1 x 2 and the scale 0.25. "u8a[1,2]*1+128" also
// has a zero point, 128. "i8s{10,1}" is a constant with the elements 10 and 1. The scale is
// normally 1.
class TablesTest : public testing::Test {
 protected:
  template <typename T>
  T& Make(const std::string& text) {
    return *test::MakeLayer<T>(builder, text);
  }

  qir::Context context;
  qir::GraphBuilder builder{*context.GetModule().AddGraph()};
};

// Functions of 8-bit integers, such as a sigmoid, are looked up in a table of 256 results, in the
// order of the input's codes. Codes of Int8Asymmetric are read as unsigned bytes: 0 to 127 come
// before -128 to -1.
TEST_F(TablesTest, LookupTablesFollowTheCodesOfTheInput) {
  // Returns entry `i` of the layer's table.
  const auto find = [&](auto& layer, size_t i) { return uint32_t(MakeLookupTable(layer)[i]); };
  using Sigmoid = qir::SigmoidLayer;

  // The sigmoid of -8 to 8 is 0 to 1, in codes from -128 to 127. So the expected results are -128
  // for the lowest input, 0 for an input of 0, and 127 for the highest input.
  auto& symmetric = Make<Sigmoid>("i8s[1,8]*0.0625 -> i8a[1,8]*0.00390625+-128");
  EXPECT_EQ(int32_t(find(symmetric, 0)), -128);
  EXPECT_EQ(find(symmetric, 128), 0);
  EXPECT_EQ(find(symmetric, 255), 127);
  auto& asymmetric = Make<Sigmoid>("i8a[1,8]*0.0625 -> i8a[1,8]*0.00390625+-128");
  EXPECT_EQ(find(asymmetric, 0), 0);
  EXPECT_EQ(int32_t(find(asymmetric, 128)), -128);
  auto& mixed = Make<Sigmoid>("u8a[1,8]*0.0625+128 -> i8a[1,8]*0.00390625+-128");
  EXPECT_EQ(find(mixed, 128), 0);
  EXPECT_EQ(find(mixed, 255), 127);

  // With 16-bit inputs, the upper half of an entry is the difference to the next one. Entry 127 is
  // -32,768 (0x8000), and the next one is 0. Their difference is 32,768, but 16 bits only hold up
  // to 32,767 (0x7FFF).
  auto& steep = Make<qir::TanhLayer>("i16s[1,8]*0.0256 -> i16s[1,8]*0.000030517578125");
  EXPECT_EQ(find(steep, 127), 0x7FFF8000);

  // There are no tables for floats, nor for a ReLU.
  EXPECT_TRUE(IsLookedUp(steep));
  EXPECT_FALSE(IsLookedUp(Make<qir::TanhLayer>("f16[1,8] -> f16[1,8]")));
  EXPECT_FALSE(IsLookedUp(Make<qir::ReLULayer>("u8a[1,8] -> u8a[1,8]")));
}

// The element-wise stage shifts sums to the right after the addition, so addends are shifted to the
// left by as many bits beforehand. The accelerator holds the factor 1 as 2^30 * 2^(-30), so it
// shifts by 30 bits in all. Some of these, the hidden shift, come before the addition: 11 bits for
// 8-bit data, and 19 bits for 16-bit data. The others come after it.
TEST_F(TablesTest, AddendsMakeUpForTheShiftBehindThem) {
  const auto add = [&](const std::string& text) {
    return MakeAddends(Make<qir::ChannelWiseAddLayer>(text));
  };
  EXPECT_THAT(add("i8s[1,2] i8s{10,1} -> i8s[1,2]"), ElementsAre(10 << (30 - 11), 1 << (30 - 11)));
  EXPECT_THAT(add("i16s[1,1] i16s{10} -> i16s[1,1]"), ElementsAre(10 << (30 - 19)));
  // The scale 4096 is too large: 2^30 * 2^(-18) would need a smaller shift than the hidden one.
  EXPECT_THAT(add("i16s[1,1] i16s{10}*4096 -> i16s[1,1]"), ElementsAre(0));

  // Here, the input is multiplied by the second operand, and the third one is added. The scale of
  // the products is 0.5, or 2^30 * 2^(-31), so the accelerator shifts by 31 bits in all. The hidden
  // shift of products is 19 bits for 8-bit data, and 31 bits for 16-bit data. Both addends are 7:
  // the first one is stored as 9 with the zero point 2.
  const auto multiplyAdd = [&](const std::string& text) {
    return MakeAddends(Make<qir::ChannelWiseMulAddLayer>(text));
  };
  EXPECT_THAT(multiplyAdd("i8s[1,1]*0.5 i8s{3} i8a{9}*1+2 -> i8s[1,1]"),
              ElementsAre(7 << (31 - 19)));
  EXPECT_THAT(multiplyAdd("i16s[1,1]*0.5 i16s{3} i16s{7} -> i16s[1,1]"), ElementsAre(7));
}

// A PReLU multiplies negative numbers by a slope. The slopes are 1 * 0.25 = 2^30 * 2^(-32) and
// 2 * 0.25 = 2^30 * 2^(-31). The accelerator always shifts 8-bit results by 11 bits, so the table
// only has the other bits of the shifts.
TEST_F(TablesTest, SlopesOfAPReluBecomeMultipliersAndShifts) {
  auto& layer = Make<qir::PReluLayer>("i8s[1,2] i8s{1,2}*0.25 -> i8s[1,2]");
  const SlopeTables tables = MakeSlopeTables(layer);
  EXPECT_THAT(tables.multipliers, ElementsAre(1 << 30, 1 << 30));
  EXPECT_THAT(tables.shifts, ElementsAre(32 - 11, 31 - 11));
}

// The accelerator multiplies the codes of the input as they are stored, without taking off their
// zero point. The bias takes off what that adds to the sums.
TEST_F(TablesTest, BiasMakesUpForTheInputsZeroPoint) {
  const auto make = [&](const std::string& text, uint8_t accumulatorShift = 0) {
    return MakeBiasTable(Make<qir::Conv2DLayer>(text), accumulatorShift);
  };
  // The bias is -9, written as 2^32 - 9. The input has no zero point to make up for. But sums of
  // 16-bit data can be shifted to the right, and the bias is then shifted, too: -9 >> 3 is -2.
  const std::string wide = "i16s[1,1,1,1] i8s[1,1,1,1]{1} i32s{4294967287} -> i16s[1,1,1,1]";
  EXPECT_THAT(make(wide), ElementsAre(-9));
  EXPECT_THAT(make(wide, /*accumulatorShift=*/3), ElementsAre(-2));
  // The bias is 5, and the input's zero point 128. Each of the three weights is 0 - 10, so their
  // sum is -30, and the sums of products are too large by 128 * -30.
  EXPECT_THAT(make("u8a[1,1,1,3]*1+128 u8a[1,1,1,3]{0,0,0}*1+10 i32s{5} -> u8a[1,1,1,1]"),
              ElementsAre(5 + 128 * 30));

  // The input's zero point is 1. The weights are 1 and 3 for the first channel, and 2 and 4 for the
  // second one. So the convolution needs a table although its bias is 0.
  auto& depthwise = Make<qir::DepthwiseConv2DLayer>(
      "u8a[1,2,1,2]*1+1 u8a[1,2,1,2]{1,2,3,4} i32s{0,0} -> u8a[1,1,1,2]");
  EXPECT_THAT(MakeBiasTable(depthwise, /*accumulatorShift=*/0), ElementsAre(-4, -6));
  EXPECT_TRUE(NeedsBiasTable(depthwise));
  EXPECT_FALSE(HasNonZeroBias(depthwise));
}

// If the result of a convolution is a float, the factor for its sums has a multiplier and an
// exponent. Each channel has its own multiplier, but a command has only one exponent, that of
// channel 0. The shifts of the other channels make up for the difference.
TEST_F(TablesTest, AllChannelsUseTheExponentOfTheFirstOne) {
  const float scales[] = {0.5, 0.75};
  const int32_t zeroPoints[] = {0, 0};
  auto& layer =
      Make<qir::Conv2DLayer>("i8s[1,1,1,1]*0.75 i8s[2,1,1,1]{1,1} i32s{0,0} -> f32[1,1,1,2]");
  layer.GetInput(1)->shape.quant = qir::QuantInfo(scales, zeroPoints);  // of the filter

  // The factors are filter scale * input scale: 0.5 * 0.75 = 1.5 * 2^(-2) for channel 0, and
  // 0.75 * 0.75 = 1.125 * 2^(-1) for channel 1. The multipliers are 1.5 * 2^30 and 1.125 * 2^30.
  constexpr auto kTarget = compiler::TargetId::ZUNA_2_0;
  EXPECT_THAT(MakeMultiplierTable(kTarget, layer, /*channels=*/2),
              ElementsAre(0x60000000, 0x48000000));
  // A command holds the exponent -2 as 27 - 2 = 25. Channel 1 would need 26, so its shift to the
  // right is 25 - 26 = -1, which is stored as 0xFF.
  EXPECT_THAT(MakeShiftTable(kTarget, layer, /*channels=*/2, /*accumulatorShift=*/0),
              ElementsAre(0, 0xFF));
  EXPECT_EQ(GetSumsFactor(kTarget, layer, /*channel=*/0).exponent, 25);

  // The table can have more channels than the filter has scales.
  EXPECT_EQ(MakeShiftTable(kTarget, layer, /*channels=*/3, /*accumulatorShift=*/0).size(), 3);
}

}  // namespace
}  // namespace quiren::zuna::V1_X
