#include <gmock/gmock.h>

#include <array>

#include "tests/support/VpuCommands.h"

namespace quiren::vpu {
namespace {

using test::PlanVpuCommand;

TEST(VpuActivationsTest, ReluRecordsHaveQuantisedBounds) {
  // Plans an activation whose operand and result have the scale and the zero point in `quant`:
  // "*0.05+10" is a scale of 0.05 and a zero point of 10. Returns the record's number for the
  // activation, and the range to which it limits the stored numbers.
  const auto plan = []<typename Layer>(std::type_identity<Layer>, const std::string& quant) {
    const std::string type = "u8a[1,8,8,16]" + quant;
    const auto command = PlanVpuCommand<Layer>(type + " -> " + type);
    EXPECT_EQ(command.failure, "");
    EXPECT_EQ(command.record.opType, OpType::RELU);
    EXPECT_EQ(command.record.opVersion, 256);  // 1.0, as major * 256 + minor
    const auto params = command.template Get<ReluParams>();
    EXPECT_EQ(params.structSize, 58);  // the bytes of a ReluParams
    return std::array<int, 3>{params.type, params.reluMin, params.reluMax};
  };
  const std::type_identity<qir::ReLULayer> relu;
  const std::type_identity<qir::ReLU1Layer> relu1;
  const std::type_identity<qir::ReLU6Layer> relu6;
  using Fields = std::array<int, 3>;  // number, minimum, maximum

  // With a scale of 0.05 and a zero point of 10, the stored number for x is 10 + x / 0.05. So 0 is
  // stored as 10, 1 as 30 and 6 as 130. For -1, the lower bound of ReLU1, it would be -10, which is
  // clamped to 0.
  EXPECT_EQ(plan(relu, "*0.05+10"), (Fields{1, 10, 255}));
  EXPECT_EQ(plan(relu1, "*0.05+10"), (Fields{2, 0, 30}));
  EXPECT_EQ(plan(relu6, "*0.05+10"), (Fields{3, 10, 130}));

  // This scale is 6 / 255.
  EXPECT_EQ(plan(relu6, "*0.02352941+0"), (Fields{3, 0, 255}));
}

// To fit in a bank of 1152 bytes, tiles first get fewer rows, then fewer columns, then fewer
// channels. All elements have one byte.
TEST(VpuActivationsTest, TilesShrinkFromTheOutermostDimension) {
  struct Case {
    std::string extents;  // batch, rows, columns, channels
    Dims3 tile;           // channels, columns, rows
    uint32_t memory;      // bytes of all buffers together
  };
  const LocalMemory memory(/*bank0=*/4096, /*bank1=*/1152, /*isContiguous=*/false);
  for (const Case& c : std::vector<Case>{
           // A single image that fits is one tile.
           {"1,4,18,16", {16, 18, 4}, 1152},
           // Each of two images is a tile. There are two buffers, of 4 * 8 * 16 bytes each.
           {"2,4,8,16", {16, 8, 4}, 1024},
           // Larger images are cut. Two buffers then share 1024 bytes, since 64 bytes are kept free
           // for each. So each buffer has room for 512 bytes: for two rows of 16 * 16 bytes, for 32
           // columns of 16 bytes, or for 512 channels.
           {"1,5,16,16", {16, 16, 2}, 1024},
           {"1,2,40,16", {16, 32, 1}, 1024},
           {"1,4,1,513", {512, 1, 1}, 1024}}) {
    const std::string type = "u8a[" + c.extents + "]";
    const auto command = PlanVpuCommand<qir::ReLULayer>(type + " -> " + type, {}, memory);
    EXPECT_EQ(command.failure, "") << c.extents;
    const auto params = command.Get<ReluParams>();
    EXPECT_EQ(params.tile, c.tile) << c.extents;
    EXPECT_EQ(params.memTileSize, c.memory) << c.extents;
    EXPECT_EQ(params.bankInd, 1);  // the smaller bank
  }

  // In banks of 64 bytes, there is no room for two buffers, because each takes at least 64 bytes.
  const std::string type = "u8a[1,8,8,16]";
  EXPECT_EQ(
      PlanVpuCommand<qir::ReLULayer>(type + " -> " + type, {}, LocalMemory(64, 64, true)).failure,
      "ReluBase: TileSetup fails.");
}

TEST(VpuActivationsTest, LogisticRecordsHaveFactorsAndRange) {
  // The input's scale is 2^-20, and its zero point 3.
  const auto command = PlanVpuCommand<qir::SigmoidLayer>(
      "u8a[2,8,8,16]*0.00000095367431640625+3 -> u8a[2,8,8,16]*0.00390625");
  EXPECT_EQ(command.failure, "");
  EXPECT_EQ(command.record.opType, OpType::LOGISTIC);
  const auto params = command.Get<LogisticParams>();

  // The DSP converts inputs to fixed-point numbers with 27 bits behind the point. The factor for
  // that is 2^-20 * 2^27 = 2^7. The record has it as 2^30 * 2^-31, shifted to the left by 8 bits.
  EXPECT_EQ(params.input_multiplier, 1 << 30);
  EXPECT_EQ(params.input_left_shift, 8);

  // Inputs that are farther from the zero point than this get the smallest or largest result. It is
  // 15 with 27 bits behind the point, before the shift by 8 bits: 15 * 2^(27 - 8).
  EXPECT_EQ(params.input_range_radius, 7864320);
  EXPECT_EQ(params.input_zero_point, 3);

  // Two buffers for images of 8 * 8 * 16 bytes, and a table with the results of all 256 inputs.
  EXPECT_EQ(params.memTileSize, 2 * 1024 + 256);

  // The factor must be above 1. With so small a scale, it is 0.0000000001 * 2^27, about 0.01.
  EXPECT_EQ(PlanVpuCommand<qir::TanhLayer>("u8a[1,4]*0.0000000001 -> u8a[1,4]*0.0078125").failure,
            "Tanh: QuantizeMultiplierGreaterThanOne on input fail.");
}

TEST(VpuActivationsTest, HardSwishFactorsFit16Bits) {
  // The command's factors are just below 2^-7 and 1. Rounded to 16 bits, both multipliers would be
  // 32768, which is too large for an int16_t. So they must become 32767.
  const auto command = PlanVpuCommand<qir::HardSwishLayer>(
      "u8a[1,8,8,16]*0.01171874+1 -> u8a[1,8,8,16]*0.01171875+2");
  EXPECT_EQ(command.failure, "");
  const auto params = command.Get<HardSwishParams>();
  EXPECT_EQ(params.outMultiplier, 32767);
  EXPECT_EQ(params.outShift, -7);
  EXPECT_EQ(params.reluishMultiplier, 32767);
  EXPECT_EQ(params.reluishShift, 0);

  // The whole image is one tile.
  EXPECT_EQ(params.outpTile, (Dims3{16, 8, 8}));
  EXPECT_EQ(params.memTileSize, 1024u);  // 8 * 8 * 16 bytes
}

TEST(VpuActivationsTest, UnsupportedLayersHaveNoCommand) {
  EXPECT_EQ(PlanVpuCommand<qir::ClipLayer>("u8a[4] -> u8a[4]").failure, "unsupported operation");
  // "?" is an extent that isn't known when the network is compiled.
  EXPECT_EQ(PlanVpuCommand<qir::ReLULayer>("u8a[?,4] -> u8a[?,4]").failure,
            "Dynamic shape not supported.");
  EXPECT_EQ(PlanVpuCommand<qir::ReLULayer>("u8a[0,4] -> u8a[0,4]").failure,
            "unsupported empty tensor");
}

}  // namespace
}  // namespace quiren::vpu
