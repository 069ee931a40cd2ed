#include <gmock/gmock.h>

#include <sstream>

#include "proprietary/backends/vpu/CommandDump.h"
#include "tests/support/VpuCommands.h"

namespace quiren::vpu {
namespace {

using testing::EndsWith;
using testing::HasSubstr;
using testing::Not;

// Returns the text that is printed for a command.
std::string Dump(const CommandRecord& record) {
  std::ostringstream text;
  DumpVpuCommand(text, record);
  return text.str();
}
// Returns the text for a command with this operation and these parameters.
template <typename Params>
std::string Dump(OpType type, const Params& params) {
  CommandRecord record;
  record.opType = type;
  record.Set(params);
  return Dump(record);
}

TEST(VpuCommandDumpTest, PrintsTheFieldsOfARecord) {
  auto command =
      test::PlanVpuCommand<qir::ReLU6Layer>("u8a[1,8,8,16]*0.05+10 -> u8a[1,8,8,16]*0.05+10");
  command.record.inputIndexes[1] = 7;  // the command reads buffer 7
  // A command has 32 slots for the buffers that it reads, and as many for those that it writes. In
  // both lists, slots 3 to 31 are unused.
  const std::string slots =
      "3 4 5 6 7 8 9 10 11 12 13 14 15 16 17 18 19 20 21 22 23 24 25 26 27 "
      "28 29 30 31 }\n";
  // With the scale 0.05 and the zero point 10, the bounds 0 and 6 of a ReLU6 are stored as 10 and
  // 6 / 0.05 + 10 = 130. The only tile has 16 * 8 * 8 = 1024 bytes.
  EXPECT_EQ(Dump(command.record), R"(
------------------------------------------------------
OP Name: RELU
opType: 4
inputIndexes[1]: 7
Unset inputs = { 0 2 )" + slots + R"(relu_params->structSize = 58
relu_params->input[D,W,H] = [16,8,8]
relu_params->tile[D,W,H] = [16,8,8]
relu_params->batch = 1
relu_params->type = 3
relu_params->reluMin = 10
relu_params->reluMax = 130
relu_params->zeroPtInput = 10
relu_params->zeroPtOutput = 10
relu_params->bankInd = 0
relu_params->memTileSize = 1024
relu_params->outMultiplier_p = 0
relu_params->outShift_p = 0
relu_params->outMultiplier_n = 0
relu_params->outShift_n = 0
Unset outputs = { 0 1 2 )" + slots + "------------------------------------------------------\n");
}

TEST(VpuCommandDumpTest, PrintsSignedNumbersFractionsAndExtents) {
  ConvParams convolution;
  convolution.banks_info.bank1total = 5;
  convolution.offsetX = -1;
  convolution.F32_reluMax = 6;
  const std::string text = Dump(OpType::CONV2D, convolution);
  EXPECT_THAT(text, HasSubstr("conv_params->banks_info.bank1total = 5\nconv_params->input[D,W,H]"));
  EXPECT_THAT(text, HasSubstr("conv_params->offsetX = -1\n"));
  EXPECT_THAT(text, HasSubstr("conv_params->F32_reluMax = 6.000000\n"));

  // This field is printed as an unsigned number: -1 becomes 2^32 - 1.
  PReluParams prelu;
  prelu.posOutShift = -1;
  EXPECT_THAT(Dump(OpType::PRELU, prelu), HasSubstr("prelu_params->posOutShift = 4294967295\n"));

  // The line of an array has the number of its elements, here 4, behind the name.
  SliceParams slice;
  slice.begins[1] = -2;
  EXPECT_THAT(Dump(OpType::STRIDESLICE, slice),
              HasSubstr("slice_params->begins[4] = [0,-2,0,0]\n"));
  EXPECT_THAT(Dump(OpType::CAST, CastParams()), HasSubstr("\nparams->inDataType = 0\n"));

  ReduceParams reduction;
  reduction.outTile = {1, 2, 3, 4};
  reduction.axis.h = 1;
  EXPECT_THAT(Dump(OpType::REDUCE, reduction),
              AllOf(HasSubstr("reduce_params->outTile[D,W,H,N] = [1,2,3,4]\n"),
                    HasSubstr("reduce_params->axis.H = 1\nreduce_params->axis.N = 0\n")));
}

TEST(VpuCommandDumpTest, PrintsTheFieldsOfOneInputAfterTheOther) {
  ConcatParams params;
  params.numInputs = 2;
  params.shiftInp[0] = 3;
  EXPECT_THAT(Dump(OpType::CONCAT, params),
              HasSubstr("concat_params->numInputs = 2\nconcat_params->input[0] = 0\n"
                        "concat_params->reQuantFlags[0] = 0\nconcat_params->zeroPtInput[0] = 0\n"
                        "concat_params->multiplierInp[0] = 0\nconcat_params->shiftInp[0] = 3\n"
                        "concat_params->input[1] = 0\n"));

  // A damaged record can have any number of inputs, but there is only room for six.
  params.numInputs = 255;
  EXPECT_THAT(Dump(OpType::CONCAT, params), Not(HasSubstr("input[6]")));
}

// Records can come from a file, so their operation may be one that doesn't exist, or that the
// compiler never emits.
TEST(VpuCommandDumpTest, PrintsUnknownAndSpecialOperations) {
  const auto dump = [](uint32_t type) { return Dump(static_cast<OpType>(type), NoParams()); };
  // Operations.def ends with number 62.
  EXPECT_THAT(dump(63), HasSubstr("OP Name: 63\nopType: 63\n"));
  // DIV has a number, but the compiler never emits it.
  EXPECT_THAT(dump(49), HasSubstr("Unimplemented opType: 49\n"));
  // Numbers 10001 to 10004 are queries to the DSP. Unknown numbers above them are also called
  // internal.
  EXPECT_THAT(dump(10004), HasSubstr("Internal OP Name: GET_DETAILED_OP_INFO\n"));
  EXPECT_THAT(dump(0xFFFF), HasSubstr("Internal OP Name: 65535\n"));
  // Operations on images share this number.
  EXPECT_THAT(dump(15002), HasSubstr("Builtin CV OP:\nopType: 15002\n"));

  // The hash of a plug-in's operation is printed in decimal, and again at the beginning of the raw
  // bytes, lowest byte first.
  EXPECT_THAT(Dump(OpType::CUSTOM_OP, CustomOperation{0x12345678, {}}),
              HasSubstr("Hash to device = 305419896\nRaw dump:\n"
                        "7856 3412 0000 0000 0000 0000 0000 0000\n0000 "));
}

}  // namespace
}  // namespace quiren::vpu
