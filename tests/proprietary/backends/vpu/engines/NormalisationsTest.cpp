#include <gmock/gmock.h>

#include "tests/support/VpuCommands.h"

namespace quiren::vpu {
namespace {

using namespace qir;
using test::PlanVpuCommand;

TEST(VpuNormalisationsTest, L2NormNeedsItsAxisInOneTile) {
  // The smaller bank has room for an image of up to 2176 bytes. Larger images are cut into tiles of
  // up to 1024 bytes: two of them must fit, and 128 bytes stay free.
  const LocalMemory memory(128 + 2048, 4096, /*isContiguous=*/true);
  const auto plan = [&](const std::string& extents, int axis) {
    const std::string type = "u8a[" + extents + "]";
    return PlanVpuCommand<L2NormLayer>(type + " i32{" + std::to_string(axis) + "} -> " + type, {},
                                       memory);
  };

  // For the DSP, a tensor always has four axes: the missing ones are added in front. So axis 1 of a
  // matrix becomes axis 3. Negative axes count from the end, and stay the same.
  EXPECT_EQ(plan("1,8,16,16", 3).Get<L2NormParams>().axis, 3);
  EXPECT_EQ(plan("8,16", 1).Get<L2NormParams>().axis, 3);
  EXPECT_EQ(plan("8,16", -2).Get<L2NormParams>().axis, -2);

  // The tiles of this image have only 4 rows, but all columns (axis 2).
  const auto cut = plan("1,16,16,16", 2);
  EXPECT_EQ(cut.failure, "");
  EXPECT_EQ(cut.Get<L2NormParams>().tile, (Dims3{16, 16, 4}));
  constexpr char kNoTiles[] = "L2Norm: TileSetup fails.";
  EXPECT_EQ(plan("1,16,16,16", 1).failure, kNoTiles);  // the tiles don't have all rows
  EXPECT_EQ(plan("1,2,128,16", 2).failure, kNoTiles);  // a row has 2048 bytes, so it is cut
  EXPECT_EQ(plan("2,4,4,16", 0).failure, kNoTiles);    // a tile never has several images
  EXPECT_EQ(plan("2,4,4,16", 1).failure, "");
}

TEST(VpuNormalisationsTest, InstanceNormTilesFitTheMemory) {
  // `bank` is the size of the smaller memory bank.
  const auto plan = [](const std::string& extents, uint32_t bank) {
    const std::string type = "f16[" + extents + "]";
    const auto command = PlanVpuCommand<InstanceNormLayer>(
        type + " f16[1] f16[1] -> " + type, [](InstanceNormLayer& layer) { layer.epsilon = 0.5; },
        LocalMemory(bank, 8192, /*isContiguous=*/true));
    EXPECT_EQ(command.failure, "") << extents;
    return command.Get<InstanceNormParams>();
  };
  const auto whole = plan("2,4,4,16", 1024);
  EXPECT_EQ(whole.tile, (Dims3{16, 4, 4}));
  EXPECT_EQ(float{whole.epsilon}, 0.5);
  EXPECT_EQ(whole.doubleBuf, 0);

  // Of this bank, 2 * 300 bytes are for two buffers with a byte for each channel, and 192 stay
  // free. The rest has room for 115 channels of 4 * 4 * 2 bytes. A tile has a multiple of 32
  // channels.
  EXPECT_EQ(plan("1,4,4,300", 4096 + 400).tile, (Dims3{96, 4, 4}));

  // Not even one channel fits with all of its 32 * 32 pixels. So a tile has 32 channels of a part
  // of a row, and the DSP adds up the sums of several tiles.
  const auto partial = plan("1,32,32,64", 2048);
  EXPECT_EQ(partial.tile, (Dims3{32, 27, 1}));
  EXPECT_EQ(partial.partialSum, 1);
  EXPECT_EQ(partial.doubleBuf, 1);
}

TEST(VpuNormalisationsTest, LayerNormTilesKeepNormalisedAxesWhole) {
  // `normAxis` tells what is normalised together: a pixel (-1), a row (-2) or an image (-3).
  // `paramsAxis` tells in the same way what has a factor for each of its elements.
  const auto plan = [](const std::string& extents, int32_t normAxis, int32_t paramsAxis,
                       uint32_t bank) {
    const std::string type = "f16[" + extents + "]";
    return PlanVpuCommand<LayerNormLayer>(
        type + " f16[1] f16[1] -> " + type,
        [=](LayerNormLayer& layer) {
          layer.beginNormAxis = normAxis, layer.beginParamsAxis = paramsAxis;
        },
        LocalMemory(bank, 8192, /*isContiguous=*/true));
  };
  const auto whole = plan("1,4,4,16", -3, -1, 1024).Get<LayerNormParams>();
  EXPECT_EQ(whole.tileSize, 4 * 4 * 16 * 2u);
  EXPECT_EQ(whole.beginNormAxis, -3);

  // This bank is too small for the next images. It has 32 bytes for the factors of a pixel, 192
  // that stay free, and 512 for a tile. These hold 2 rows of 8 pixels, or 16 pixels of a longer
  // row.
  const uint32_t bank = 32 + 192 + 512;
  EXPECT_EQ(plan("1,8,8,16", -2, -1, bank).Get<LayerNormParams>().tile, (Dims3{16, 8, 2}));
  EXPECT_EQ(plan("1,2,64,16", -1, -1, bank).Get<LayerNormParams>().tile, (Dims3{16, 16, 1}));

  // Rows and images that are normalised as a whole can't be cut.
  EXPECT_EQ(plan("1,2,64,16", -2, -1, bank).failure, "Layer normalization: TileSetup fails.");
  EXPECT_EQ(plan("1,8,8,16", -3, -1, bank).failure,
            "Input size too large! Currently VPU does NOT support partial sum. Layer "
            "normalization: TileSetup fails.");
  // The DSP doesn't support factors for each element of the whole batch.
  EXPECT_EQ(plan("1,8,8,16", -1, -4, bank).failure,
            "Layer norm has invalid parameter, beginParamsAxis = -4. Layer normalization: "
            "TileSetup fails.");
}

}  // namespace
}  // namespace quiren::vpu
