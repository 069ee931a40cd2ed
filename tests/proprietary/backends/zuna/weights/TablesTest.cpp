#include <gmock/gmock.h>

#include "proprietary/backends/zuna/weights/ChannelTables.h"
#include "proprietary/backends/zuna/weights/ConvolutionTables.h"
#include "proprietary/backends/zuna/weights/LookupTable.h"
#include "tests/support/LayerText.h"

namespace quiren::zuna::V1_X {
namespace {

using testing::ElementsAre;

// The tables of constants that commands read beside their operands.
class TablesTest : public testing::Test {
 protected:
  template <typename T>
  T& Make(const std::string& text) {
    return *test::MakeLayer<T>(builder, text);
  }

  qir::Context context;
  qir::GraphBuilder builder{*context.GetModule().AddGraph()};
};

// Activations of integers are looked up in a table of 256 results, in the order of the input's
// codes. Codes of Int8Asymmetric are read as unsigned bytes: 0 to 127 come before -128 to -1.
TEST_F(TablesTest, LookupTablesFollowTheCodesOfTheInput) {
  const auto find = [&](auto& layer, size_t i) { return uint32_t(MakeLookupTable(layer)[i]); };
  using Sigmoid = qir::SigmoidLayer;
  // The sigmoid of -8 to 8 is 0 to 1, in codes from -128 to 127.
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
  // With 16-bit inputs, the upper half of an entry is the difference to the next one. From -32,768
  // to 0 that is one more than 16 bits hold.
  auto& steep = Make<qir::TanhLayer>("i16s[1,8]*0.0256 -> i16s[1,8]*0.000030517578125");
  EXPECT_EQ(find(steep, 127), 0x7FFF8000);
  EXPECT_TRUE(IsLookedUp(steep));
  EXPECT_FALSE(IsLookedUp(Make<qir::TanhLayer>("f16[1,8] -> f16[1,8]")));
  EXPECT_FALSE(IsLookedUp(Make<qir::ReLULayer>("u8a[1,8] -> u8a[1,8]")));
}

// The element-wise stage shifts sums after the addition. Addends are made larger by that
// beforehand.
TEST_F(TablesTest, AddendsMakeUpForTheShiftBehindThem) {
  const auto add = [&](const std::string& text) {
    return MakeAddends(Make<qir::ChannelWiseAddLayer>(text));
  };
  EXPECT_THAT(add("i8s[1,2] i8s{10,1} -> i8s[1,2]"), ElementsAre(10 << 19, 1 << 19));
  EXPECT_THAT(add("i16s[1,1] i16s{10} -> i16s[1,1]"), ElementsAre(10 << 11));
  EXPECT_THAT(add("i16s[1,1] i16s{10}*4096 -> i16s[1,1]"), ElementsAre(0));  // too large a scale
  const auto multiplyAdd = [&](const std::string& text) {
    return MakeAddends(Make<qir::ChannelWiseMulAddLayer>(text));
  };
  EXPECT_THAT(multiplyAdd("i8s[1,1]*0.5 i8s{3} i8a{9}*1+2 -> i8s[1,1]"), ElementsAre(7 << 12));
  EXPECT_THAT(multiplyAdd("i16s[1,1]*0.5 i16s{3} i16s{7} -> i16s[1,1]"), ElementsAre(7));
}

TEST_F(TablesTest, SlopesOfAPReluBecomeMultipliersAndShifts) {
  auto& layer = Make<qir::PReluLayer>("i8s[1,2] i8s{1,2}*0.25 -> i8s[1,2]");
  const SlopeTables tables = MakeSlopeTables(layer);
  EXPECT_THAT(tables.multipliers, ElementsAre(1 << 30, 1 << 30));
  EXPECT_THAT(tables.shifts, ElementsAre(21, 20));
}

// The accelerator multiplies the codes of the input as they are stored, without taking off their
// zero point. The bias takes off what that adds to the sums.
TEST_F(TablesTest, BiasMakesUpForTheInputsZeroPoint) {
  const auto make = [&](const std::string& text, uint8_t accumulatorShift = 0) {
    return MakeBiasTable(Make<qir::Conv2DLayer>(text), accumulatorShift);
  };
  // The bias is -9. Where sums of 16-bit data are shifted, it is shifted, too.
  const std::string wide = "i16s[1,1,1,1] i8s[1,1,1,1]{1} i32s{4294967287} -> i16s[1,1,1,1]";
  EXPECT_THAT(make(wide), ElementsAre(-9));
  EXPECT_THAT(make(wide, 3), ElementsAre(-2));
  // Each of the three weights is 0 - 10.
  EXPECT_THAT(make("u8a[1,1,1,3]*1+128 u8a[1,1,1,3]{0,0,0}*1+10 i32s{5} -> u8a[1,1,1,1]"),
              ElementsAre(5 + 128 * 30));

  auto& depthwise = Make<qir::DepthwiseConv2DLayer>(
      "u8a[1,2,1,2]*1+1 u8a[1,2,1,2]{1,2,3,4} i32s{0,0} -> u8a[1,1,1,2]");
  EXPECT_THAT(MakeBiasTable(depthwise, 0), ElementsAre(-4, -6));
  EXPECT_TRUE(NeedsBiasTable(depthwise));
  EXPECT_FALSE(HasNonZeroBias(depthwise));
}

// A command has only one exponent for floats. The shifts of the other channels make up for it.
TEST_F(TablesTest, AllChannelsUseTheExponentOfTheFirstOne) {
  const float scales[] = {0.5, 0.75};
  const int32_t zeroPoints[] = {0, 0};
  auto& layer =
      Make<qir::Conv2DLayer>("i8s[1,1,1,1]*0.75 i8s[2,1,1,1]{1,1} i32s{0,0} -> f32[1,1,1,2]");
  layer.GetInput(1)->shape.quant = qir::QuantInfo(scales, zeroPoints);
  constexpr auto kTarget = compiler::TargetId::ZUNA_2_0;
  EXPECT_THAT(MakeMultiplierTable(kTarget, layer, 2), ElementsAre(0x60000000, 0x48000000));
  EXPECT_THAT(MakeShiftTable(kTarget, layer, 2, 0), ElementsAre(0, 0xFF));
  EXPECT_EQ(GetSumsFactor(kTarget, layer, 0).exponent, 25);
  EXPECT_EQ(MakeShiftTable(kTarget, layer, 3, 0).size(), 3);  // more channels than scales
}

}  // namespace
}  // namespace quiren::zuna::V1_X
