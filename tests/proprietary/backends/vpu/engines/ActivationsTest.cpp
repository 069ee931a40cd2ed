#include <gmock/gmock.h>

#include <array>

#include "tests/support/VpuCommands.h"

namespace quiren::vpu {
namespace {

using test::PlanVpuCommand;

TEST(VpuActivationsTest, ReluRecordsHaveQuantisedBounds) {
  const auto plan = []<typename Layer>(std::type_identity<Layer>, const std::string& quant) {
    const std::string type = "u8a[1,8,8,16]" + quant;
    const auto command = PlanVpuCommand<Layer>(type + " -> " + type);
    EXPECT_EQ(command.failure, "");
    EXPECT_EQ(command.record.opType, OpType::RELU);
    EXPECT_EQ(command.record.opVersion, 256);
    const auto params = command.template Get<ReluParams>();
    EXPECT_EQ(params.structSize, 58);
    return std::array<int, 3>{params.type, params.reluMin, params.reluMax};
  };
  const std::type_identity<qir::ReLULayer> relu;
  const std::type_identity<qir::ReLU1Layer> relu1;
  const std::type_identity<qir::ReLU6Layer> relu6;
  using Fields = std::array<int, 3>;
  EXPECT_EQ(plan(relu, "*0.05+10"), (Fields{1, 10, 255}));
  EXPECT_EQ(plan(relu1, "*0.05+10"), (Fields{2, 0, 30}));
  EXPECT_EQ(plan(relu6, "*0.05+10"), (Fields{3, 10, 130}));
  EXPECT_EQ(plan(relu6, "*0.02352941+0"), (Fields{3, 0, 255}));
}

// To fit in a bank of 1152 bytes, tiles first get fewer rows, then fewer columns, then fewer
// channels.
TEST(VpuActivationsTest, TilesShrinkFromTheOutermostDimension) {
  struct Case {
    std::string extents;
    Dims3 tile;
    uint32_t memory;
  };
  const LocalMemory memory(4096, 1152, false);
  for (const Case& c : std::vector<Case>{{"1,4,18,16", {16, 18, 4}, 1152},
                                         {"2,4,8,16", {16, 8, 4}, 1024},
                                         {"1,5,16,16", {16, 16, 2}, 1024},
                                         {"1,2,40,16", {16, 32, 1}, 1024},
                                         {"1,4,1,513", {512, 1, 1}, 1024}}) {
    const std::string type = "u8a[" + c.extents + "]";
    const auto command = PlanVpuCommand<qir::ReLULayer>(type + " -> " + type, {}, memory);
    EXPECT_EQ(command.failure, "") << c.extents;
    const auto params = command.Get<ReluParams>();
    EXPECT_EQ(params.tile, c.tile) << c.extents;
    EXPECT_EQ(params.memTileSize, c.memory) << c.extents;
    EXPECT_EQ(params.bankInd, 1);
  }
  const std::string type = "u8a[1,8,8,16]";
  EXPECT_EQ(
      PlanVpuCommand<qir::ReLULayer>(type + " -> " + type, {}, LocalMemory(64, 64, true)).failure,
      "ReluBase: TileSetup fails.");
}

TEST(VpuActivationsTest, LogisticRecordsHaveFactorsAndRange) {
  // The input's scale is 2^-20.
  const auto command = PlanVpuCommand<qir::SigmoidLayer>(
      "u8a[2,8,8,16]*0.00000095367431640625+3 -> u8a[2,8,8,16]*0.00390625");
  EXPECT_EQ(command.failure, "");
  EXPECT_EQ(command.record.opType, OpType::LOGISTIC);
  const auto params = command.Get<LogisticParams>();
  EXPECT_EQ(params.input_multiplier, 1 << 30);
  EXPECT_EQ(params.input_left_shift, 8);
  EXPECT_EQ(params.input_range_radius, 7864320);
  EXPECT_EQ(params.input_zero_point, 3);
  EXPECT_EQ(params.memTileSize, 2 * 1024 + 256);

  EXPECT_EQ(PlanVpuCommand<qir::TanhLayer>("u8a[1,4]*0.0000000001 -> u8a[1,4]*0.0078125").failure,
            "Tanh: QuantizeMultiplierGreaterThanOne on input fail.");
}

TEST(VpuActivationsTest, HardSwishFactorsFit16Bits) {
  // Both factors are just below a power of two: 16 bits can't hold what they round to.
  const auto command = PlanVpuCommand<qir::HardSwishLayer>(
      "u8a[1,8,8,16]*0.01171874+1 -> u8a[1,8,8,16]*0.01171875+2");
  EXPECT_EQ(command.failure, "");
  const auto params = command.Get<HardSwishParams>();
  EXPECT_EQ(params.outMultiplier, 32767);
  EXPECT_EQ(params.outShift, -7);
  EXPECT_EQ(params.reluishMultiplier, 32767);
  EXPECT_EQ(params.reluishShift, 0);
  EXPECT_EQ(params.outpTile, (Dims3{16, 8, 8}));
  EXPECT_EQ(params.memTileSize, 1024u);
}

TEST(VpuActivationsTest, UnsupportedLayersHaveNoCommand) {
  EXPECT_EQ(PlanVpuCommand<qir::ClipLayer>("u8a[4] -> u8a[4]").failure, "unsupported operation");
  EXPECT_EQ(PlanVpuCommand<qir::ReLULayer>("u8a[?,4] -> u8a[?,4]").failure,
            "Dynamic shape not supported.");
  EXPECT_EQ(PlanVpuCommand<qir::ReLULayer>("u8a[0,4] -> u8a[0,4]").failure,
            "unsupported empty tensor");
}

}  // namespace
}  // namespace quiren::vpu
