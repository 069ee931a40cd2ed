#include <gmock/gmock.h>

#include "tests/support/VpuCommands.h"

namespace quiren::vpu {
namespace {

using namespace qir;
using test::PlanVpuCommand;
using test::ToVector;

TEST(VpuConcatenationTest, OperandsWithAnotherScaleOrZeroPointAreRescaled) {
  // Joins three operands along axis 1. The first one has the scale 0.5 and the zero point 1, as the
  // result. The second one has another zero point, and the third one another scale.
  const auto command = PlanVpuCommand<ConcatLayer>(
      "u8a[2,3,4]*0.5+1 u8a[2,5,4]*0.5+2 u8a[2,6,4]*0.25+1 -> u8a[2,14,4]*0.5+1",
      [](ConcatLayer& layer) { layer.axis = 1; });
  EXPECT_EQ(command.failure, "");
  EXPECT_EQ(command.record.opType, OpType::CONCAT);
  const auto params = command.Get<ConcatParams>();
  EXPECT_EQ(params.numInputs, 3);
  EXPECT_EQ(params.axis, 1);  // counted from the innermost axis, 0
  EXPECT_THAT(ToVector(params.output), testing::ElementsAre(4, 14, 2, 1));  // innermost first

  // These arrays have room for six operands. `input` has the extents along the axis.
  EXPECT_THAT(ToVector(params.input), testing::ElementsAre(3, 5, 6, 1, 1, 1));
  EXPECT_THAT(ToVector(params.reQuantFlags), testing::ElementsAre(0, 1, 1, 0, 0, 0));

  // The factors are 0.5 / 0.5 / 2^20 = 2^-20 and 0.25 / 0.5 / 2^20 = 2^-21, because the DSP first
  // shifts the numbers to the left by 20 bits. The record has a factor as multiplier * 2^-31,
  // shifted to the right.
  EXPECT_THAT(ToVector(params.multiplierInp), testing::ElementsAre(1, 1 << 30, 1 << 30, 1, 1, 1));
  EXPECT_THAT(ToVector(params.shiftInp), testing::ElementsAre(0, 19, 20, 0, 0, 0));
  EXPECT_EQ(params.zeroPtOutput, 1);

  // Seven operands are one too many.
  EXPECT_EQ(PlanVpuCommand<ConcatLayer>("u8a[1]x7 -> u8a[7]").failure,
            "Concat kernelSetup: too many inputs or axes");
  // A factor must be below 1. That of the first operand, 2 / 0.000001 / 2^20, is about 1.9.
  EXPECT_EQ(PlanVpuCommand<ConcatLayer>("u8a[1]*2 u8a[1] -> u8a[2]*0.000001").failure,
            "Concat kernelSetup: failed re-quantization setup");
}

TEST(VpuConcatenationTest, PackJoinsAlongANewDimension) {
  // Three operands of 5 x 4 elements become one tensor. Its outermost axis is new.
  const auto params = PlanVpuCommand<PackLayer>("u8a[5,4]x3 -> u8a[3,5,4]").Get<ConcatParams>();
  EXPECT_EQ(params.axis, 2);                              // counted from the innermost axis, 0
  EXPECT_THAT(ToVector(params.input), testing::Each(1));  // the operands' extents along this axis
  EXPECT_THAT(ToVector(params.output), testing::ElementsAre(4, 5, 3, 1));  // innermost first
}

TEST(VpuConcatenationTest, PadRecordsHaveAmountsAndValue) {
  // Adds 1 row before and 2 rows behind the 7 rows of the operand, and 3 columns before and 4
  // columns behind its 8 columns. The operand's zero point is 9.
  const std::string text = "u8a[7,8]*1+9 i32[2,2]{1,2,3,4}";

  // "_" leaves out the value of the new elements.
  const auto command = PlanVpuCommand<PadLayer>(text + " _ -> u8a[10,15]*1+9");
  EXPECT_EQ(command.failure, "");
  EXPECT_EQ(command.record.opType, OpType::PAD);
  const auto params = command.Get<ConcatParams>();

  // The arrays begin with the innermost axis. Despite its name, `output` has the operand's extents.
  EXPECT_THAT(ToVector(params.output), testing::ElementsAre(8, 7, 1, 1));
  EXPECT_THAT(ToVector(params.output_pad_low), testing::ElementsAre(3, 1, 0, 0));
  EXPECT_THAT(ToVector(params.output_pad_high), testing::ElementsAre(4, 2, 0, 0));

  // Without a value, the new elements get the zero point.
  EXPECT_EQ(params.padValue, 9);
  EXPECT_EQ(PlanVpuCommand<PadLayer>(text + " u8a{250}*1+9 -> u8a[10,15]*1+9")
                .Get<ConcatParams>()
                .padValue,
            250);

  // The record has 16 bits for each padding.
  EXPECT_EQ(PlanVpuCommand<PadLayer>("u8a[1] i32[1,2]{0,65536} _ -> u8a[65537]").failure,
            "Concat kernelSetup: extents or paddings are too large");
}

// For the DSP, a reshape is a concatenation of a single operand. The command has the extents of the
// operand, not those of the result.
TEST(VpuConcatenationTest, ReshapeCopiesItsInput) {
  const auto command = PlanVpuCommand<ReshapeLayer>("u8a[3,4,5]*1+7 -> u8a[60]*1+7");
  EXPECT_EQ(command.record.opType, OpType::RESHAPE);
  const auto params = command.Get<ConcatParams>();
  EXPECT_THAT(ToVector(params.output), testing::ElementsAre(5, 4, 3, 1));  // innermost first
  EXPECT_EQ(params.input[0], 5);  // the extent along the innermost axis
  EXPECT_EQ(params.zeroPtInput[0], 7);
}

}  // namespace
}  // namespace quiren::vpu
