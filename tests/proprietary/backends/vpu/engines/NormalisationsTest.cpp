#include <gmock/gmock.h>

#include "tests/support/VpuCommands.h"

namespace quiren::vpu {
namespace {

using namespace qir;
using test::PlanVpuCommand;

TEST(VpuNormalisationsTest, L2NormNeedsItsAxisInOneTile) {
  // The bank has room for two tiles of 1024 bytes.
  const LocalMemory memory(128 + 2048, 4096, true);
  const auto plan = [&](const std::string& extents, int axis) {
    const std::string type = "u8a[" + extents + "]";
    return PlanVpuCommand<L2NormLayer>(type + " i32{" + std::to_string(axis) + "} -> " + type, {},
                                       memory);
  };
  EXPECT_EQ(plan("1,8,16,16", 3).Get<L2NormParams>().axis, 3);
  EXPECT_EQ(plan("8,16", 1).Get<L2NormParams>().axis, 3);
  EXPECT_EQ(plan("8,16", -2).Get<L2NormParams>().axis, -2);
  const auto cut = plan("1,16,16,16", 2);
  EXPECT_EQ(cut.failure, "");
  EXPECT_EQ(cut.Get<L2NormParams>().tile, (Dims3{16, 16, 4}));
  constexpr char kNoTiles[] = "L2Norm: TileSetup fails.";
  EXPECT_EQ(plan("1,16,16,16", 1).failure, kNoTiles);
  EXPECT_EQ(plan("1,2,128,16", 2).failure, kNoTiles);
  EXPECT_EQ(plan("2,4,4,16", 0).failure, kNoTiles);
  EXPECT_EQ(plan("2,4,4,16", 1).failure, "");
}

TEST(VpuNormalisationsTest, InstanceNormTilesFitTheMemory) {
  const auto plan = [](const std::string& extents, uint32_t bank) {
    const std::string type = "f16[" + extents + "]";
    const auto command = PlanVpuCommand<InstanceNormLayer>(
        type + " f16[1] f16[1] -> " + type, [](InstanceNormLayer& layer) { layer.epsilon = 0.5; },
        LocalMemory(bank, 8192, true));
    EXPECT_EQ(command.failure, "") << extents;
    return command.Get<InstanceNormParams>();
  };
  const auto whole = plan("2,4,4,16", 1024);
  EXPECT_EQ(whole.tile, (Dims3{16, 4, 4}));
  EXPECT_EQ(float{whole.epsilon}, 0.5);
  EXPECT_EQ(whole.doubleBuf, 0);
  // Half of 4096 - 2 * 100 - 192 bytes are 115 channels of 16 numbers.
  EXPECT_EQ(plan("1,4,4,300", 4096 + 400).tile, (Dims3{96, 4, 4}));
  const auto partial = plan("1,32,32,64", 2048);
  EXPECT_EQ(partial.tile, (Dims3{32, 27, 1}));
  EXPECT_EQ(partial.partialSum, 1);
  EXPECT_EQ(partial.doubleBuf, 1);
}

TEST(VpuNormalisationsTest, LayerNormTilesKeepNormalisedAxesWhole) {
  const auto plan = [](const std::string& extents, int32_t normAxis, int32_t paramsAxis,
                       uint32_t bank) {
    const std::string type = "f16[" + extents + "]";
    return PlanVpuCommand<LayerNormLayer>(
        type + " f16[1] f16[1] -> " + type,
        [=](LayerNormLayer& layer) {
          layer.beginNormAxis = normAxis, layer.beginParamsAxis = paramsAxis;
        },
        LocalMemory(bank, 8192, true));
  };
  const auto whole = plan("1,4,4,16", -3, -1, 1024).Get<LayerNormParams>();
  EXPECT_EQ(whole.tileSize, 512u);
  EXPECT_EQ(whole.beginNormAxis, -3);
  // A pixel takes 32 bytes, and so does gamma, the factors by which each pixel is multiplied.
  const uint32_t bank = 32 + 192 + 512;
  EXPECT_EQ(plan("1,8,8,16", -2, -1, bank).Get<LayerNormParams>().tile, (Dims3{16, 8, 2}));
  EXPECT_EQ(plan("1,2,64,16", -1, -1, bank).Get<LayerNormParams>().tile, (Dims3{16, 16, 1}));
  EXPECT_EQ(plan("1,2,64,16", -2, -1, bank).failure, "Layer normalization: TileSetup fails.");
  EXPECT_EQ(plan("1,8,8,16", -3, -1, bank).failure,
            "Input size too large! Currently VPU does NOT support partial sum. Layer "
            "normalization: TileSetup fails.");
  EXPECT_EQ(plan("1,8,8,16", -1, -4, bank).failure,
            "Layer norm has invalid parameter, beginParamsAxis = -4. Layer normalization: "
            "TileSetup fails.");
}

}  // namespace
}  // namespace quiren::vpu
