#include <gmock/gmock.h>

#include "tests/support/VpuCommands.h"

namespace quiren::vpu {
namespace {

using namespace qir;
using test::PlanVpuCommand;

// The record has each factor as multiplier * 2^-31, shifted by some bits. Here, each multiplier is
// 2^30, which stands for 0.5.
TEST(VpuElementWiseTest, RecordsHaveFactorsAndZeroPoints) {
  const std::string text = "u8a[1,4]*0.5+3 u8a[1,4]*0.25+4 -> u8a[1,4]*1+5";
  const auto sum = PlanVpuCommand<ElementWiseAddLayer>(text).Get<ElementwiseParams>();
  EXPECT_EQ(sum.type, 1);  // an addition
  // Before it adds the operands, the DSP converts them to a common scale: twice the larger one, so
  // 1 here. The factors for that are 0.5 and 0.25. The result already has the scale 1. Its factor
  // of 2^-20 only undoes `leftShift`, by which the DSP first shifts the operands. The other shifts
  // go to the right.
  EXPECT_THAT((std::vector{sum.multiplierInpA, sum.multiplierInpB, sum.multiplierOut}),
              testing::Each(1 << 30));
  EXPECT_THAT((std::vector{sum.shiftInpA, sum.shiftInpB, sum.shiftOut}),
              testing::ElementsAre(0, 1, 19));
  EXPECT_EQ(sum.leftShift, 20);
  EXPECT_THAT((std::vector<int>{sum.zeroPtInputA, sum.zeroPtInputB, sum.zeroPtOutput}),
              testing::ElementsAre(-3, -4, 5));  // the DSP adds the first two

  // For a maximum, the DSP subtracts the operands' zero points, so they aren't negated.
  const auto largest = PlanVpuCommand<ElementWiseMaxLayer>(text).Get<ElementwiseParams>();
  EXPECT_EQ(largest.zeroPtInputA, 3);

  // Products and quotients are converted directly to the scale of the result.
  const auto product = PlanVpuCommand<ElementWiseMulLayer>(text).Get<ElementwiseParams>();
  EXPECT_EQ(product.shiftOut, 2);  // to the right: 0.5 * 0.25 is 0.5 * 2^-2
  const auto quotient = PlanVpuCommand<ElementWiseDivLayer>(text).Get<ElementwiseParams>();
  EXPECT_EQ(quotient.shiftOut, 2);  // to the left: 0.5 / 0.25 is 0.5 * 2^2

  // Both results would need a factor above 1, which can't be stored for these operations.
  EXPECT_EQ(PlanVpuCommand<ElementWiseMulLayer>("u8a[4]*2 u8a[4]*2 -> u8a[4]").failure,
            "Elementwise : EWMUL, failed output parameter initialization");
  EXPECT_EQ(PlanVpuCommand<ElementWiseSubLayer>("u8a[4] u8a[4] -> u8a[4]*0.000001").failure,
            "Elementwise : EWSUB_U8, failed output parameter initialization");
}

TEST(VpuElementWiseTest, HalfPrecisionAndInt32HaveTheirOwnOperations) {
  const auto halfPrecision =
      PlanVpuCommand<ElementWiseMulLayer>("f16[4] f16[4] -> f16[4]").Get<ElementwiseParams>();
  EXPECT_EQ(halfPrecision.type, 7);  // a multiplication; 0 for 8-bit data
  EXPECT_EQ(halfPrecision.elemSize, 2);
  // Without an activation, results aren't limited.
  EXPECT_EQ(float{halfPrecision.maxFloatVal}, std::numeric_limits<float>::max());

  const auto integers =
      PlanVpuCommand<ElementWiseSubLayer>("i32[4] i32[4] -> i32[4]").Get<ElementwiseParams>();
  EXPECT_EQ(integers.type, 11);  // a subtraction; 3 for 8-bit data
  EXPECT_EQ(integers.minVal, std::numeric_limits<int32_t>::min());
  EXPECT_EQ(PlanVpuCommand<ElementWiseAddLayer>("f32[4] f32[4] -> f32[4]").failure,
            "ElementWise : Unsupported data type!");
}

TEST(VpuElementWiseTest, TilesFitTheMemory) {
  const LocalMemory memory(2048, 2048, /*isContiguous=*/false);
  const auto command = PlanVpuCommand<ElementWiseMaxLayer>(
      "u8a[1,9,9,32] u8a[1,1,1,32] -> u8a[1,9,9,32]", {}, memory);
  // Of the 2048 bytes, 192 stay free. A row has 9 * 32 bytes. It needs three times as many, for the
  // first operand and for two buffers of the result, and 32 bytes for the second operand. So two
  // rows fit.
  EXPECT_EQ(command.Get<ElementwiseParams>().outpTile, (Dims3{32, 9, 2}));
}

// The DSP has two numbers for each comparison: 0 and 1 for Greater, 6 and 7 for LessEqual. The odd
// one means that an operand is repeated along an axis.
TEST(VpuComparisonTest, CodesTellTheOperationAndARepeatedOperand) {
  const auto getCode = []<typename Layer>(std::type_identity<Layer>, const std::string& second) {
    const auto command = PlanVpuCommand<Layer>("u8a[1,8,8,16] u8a" + second + " -> bool[1,8,8,16]");
    EXPECT_EQ(command.failure, "");
    return int{command.template Get<CompareParams>().eltOpType};
  };
  EXPECT_EQ(getCode(std::type_identity<GreaterLayer>(), "[1,8,8,16]"), 0);
  EXPECT_EQ(getCode(std::type_identity<GreaterLayer>(), "[16]"), 1);
  EXPECT_EQ(getCode(std::type_identity<LessEqualLayer>(), "[1,8,8,16]"), 6);
  // Both operands must have the same type.
  EXPECT_EQ(PlanVpuCommand<LessLayer>("u8a[4] i32[4] -> bool[4]").failure,
            "ElementWise Compare : Unsupported data type!");
}

TEST(VpuComparisonTest, TilesFitTheMemory) {
  struct Case {
    std::string second;  // extents of the second operand
    Dims3 tile;          // of the result: channels, columns and rows
    Dims3 secondTile;    // of the second operand
    uint32_t tiles;      // their number
  };
  // Both banks are halved: 1024 bytes for operands, of which 256 stay free, and 1000 for results. A
  // row has 16 * 16 bytes. So one row of both operands fits, or two rows if the second operand is
  // small, because it is repeated.
  const LocalMemory memory(2000, 2048, /*isContiguous=*/false);
  for (const Case& c : std::vector<Case>{{"[1,8,16,16]", {16, 16, 1}, {16, 16, 1}, 8},
                                         {"[1,1,1,16]", {16, 16, 2}, {16, 1, 1}, 4},
                                         {"[1,1,1,1]", {16, 16, 2}, {1, 1, 1}, 4}}) {
    const auto command = PlanVpuCommand<LessLayer>(
        "u8a[1,8,16,16] u8a" + c.second + " -> bool[1,8,16,16]", {}, memory);
    EXPECT_EQ(command.failure, "");
    const auto params = command.Get<CompareParams>();
    EXPECT_EQ(params.tileOut, c.tile) << c.second;
    EXPECT_EQ(Dims3(params.tileIn[1]), c.secondTile) << c.second;
    EXPECT_EQ(params.TotTiles, c.tiles) << c.second;
  }
}

}  // namespace
}  // namespace quiren::vpu
