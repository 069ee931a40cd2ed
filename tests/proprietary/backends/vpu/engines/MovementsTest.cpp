#include <gmock/gmock.h>

#include "tests/support/VpuCommands.h"

namespace quiren::vpu {
namespace {

using namespace qir;
using test::PlanVpuCommand;
using test::ToVector;

// A BatchToSpaceLayer and a DepthToSpaceLayer make blocks of pixels, from several images or from
// several channels. Records have extents in reverse order: channels, columns, rows, images.
TEST(VpuMovementsTest, BlockSizesDetermineTilesAndMustBePositive) {
  // Blocks of 3 rows and 2 columns. Nothing is cropped from the result.
  const auto batchToSpace =
      PlanVpuCommand<BatchToSpaceLayer>("u8a[6,1,1,3] i32{3,2} i32[2,2]{0,0,0,0} -> u8a[1,3,2,3]")
          .Get<BatchNSpaceParams>();
  EXPECT_EQ(batchToSpace.blockSizeH, 3u);
  EXPECT_EQ(batchToSpace.blockSizeW, 2u);
  EXPECT_EQ(batchToSpace.outTile, (Dims4{3, 2, 3, 1}));
  // Blocks of 0 rows.
  EXPECT_EQ(PlanVpuCommand<BatchToSpaceLayer>("u8a[6,1,1,3] i32{0,2} _ -> u8a[1,3,2,3]").failure,
            "BatchToSpace: TileSetup fails.");

  const auto planDepthToSpace = [](int32_t block) {
    return PlanVpuCommand<DepthToSpaceLayer>("u8a[1,2,2,8] -> u8a[1,4,4,2]",
                                             [=](DepthToSpaceLayer& l) { l.blockSize = block; });
  };
  EXPECT_EQ(planDepthToSpace(2).Get<DepthNSpaceParams>().outTile, (Dims3{2, 4, 4}));
  EXPECT_EQ(planDepthToSpace(0).failure, "DepthToSpace: TileSetup fails.");
}

// The axis that is shuffled can't be cut. Tiles have up to 512 bytes: of the smaller memory bank,
// 128 bytes stay free, and two buffers share the remaining 1024.
TEST(VpuMovementsTest, ShuffleKeepsItsAxisWhole) {
  const auto plan = [](const std::string& extents, uint32_t axis) {
    const std::string type = "u8a[" + extents + "]";
    return PlanVpuCommand<ChannelShuffleLayer>(
        type + " -> " + type,
        [=](ChannelShuffleLayer& layer) { layer.axis = axis, layer.numGroups = 2; },
        LocalMemory(128 + 1024, 2048, /*isContiguous=*/true));
  };
  // The record counts axes from the innermost one: 0 is the channels, 2 the rows. Tiles have their
  // extents in this order, too.
  const auto channels = plan("2,8,16,16", 3).Get<ChannelShuffleParams>();
  EXPECT_EQ(channels.axis, 0u);
  EXPECT_EQ(channels.num_groups, 2u);
  EXPECT_EQ(channels.tile, (Dims4{16, 16, 2, 1}));
  const auto rows = plan("8,16,16", 0).Get<ChannelShuffleParams>();
  EXPECT_EQ(rows.axis, 2u);
  EXPECT_EQ(rows.tile, (Dims4{16, 4, 8, 1}));
  // The whole axis has 1024 bytes.
  EXPECT_EQ(plan("2,1024", 1).failure, "ChannelShuffle: TileSetup failed.");
}

// The layer fills two images of 2048 bytes, in which each row has 8 * 8 * 4 bytes.
TEST(VpuMovementsTest, FillTilesFitTheMemory) {
  const auto plan = [](bool isContiguous) {
    return PlanVpuCommand<FillLayer>("i32{1,1,1,1} f32{1} -> f32[2,8,8,8]", {},
                                     LocalMemory(2048, 1024 + 64, isContiguous))
        .Get<FillParams>();
  };
  // If the banks are contiguous, a tile can lie in both, and has one image.
  EXPECT_EQ(plan(/*isContiguous=*/true).outpTile, (Dims4{8, 8, 8, 1}));
  // Otherwise, it must fit into the smaller bank. 64 bytes stay free there, and 1024 hold 4 rows.
  EXPECT_EQ(plan(/*isContiguous=*/false).outpTile, (Dims4{8, 8, 4, 1}));
  EXPECT_EQ(plan(/*isContiguous=*/false).banksInfo.banksMode, kSplitBanks);
}

TEST(VpuMovementsTest, GatherTilesKeepTheAxisWhole) {
  // The layer reads three elements along `axis`. `bank` is the size of the smaller memory bank.
  const auto plan = [](const std::string& extents, uint32_t axis, uint32_t bank) {
    return PlanVpuCommand<GatherLayer>(
        "u8a[" + extents + "] i32{1,0,2} -> u8a[1]", [=](GatherLayer& layer) { layer.axis = axis; },
        LocalMemory(bank, 8192, /*isContiguous=*/true));
  };

  // The operand of 512 bytes fits into the bank.
  const auto whole = plan("4,8,16", 0, 1024).Get<GatherParams>();
  EXPECT_EQ(whole.batch, 1);
  EXPECT_EQ(whole.axis, 2);  // counted from the innermost axis
  EXPECT_EQ(whole.tile, (Dims3{16, 8, 4}));
  EXPECT_EQ(whole.indexSize, 3 * 128u);  // despite its name, the size of the result
  EXPECT_EQ(whole.doubleBuf, 0);

  // Tiles have half of 512 bytes, and hold whole lines of 4 elements along the axis.
  const auto cut = plan("4,8,16", 0, 512).Get<GatherParams>();
  EXPECT_EQ(cut.tile, (Dims3{8, 8, 4}));
  EXPECT_EQ(cut.totTiles, 2u);
  EXPECT_EQ(cut.tileIndexSize, 3 * 64u);  // the size of a tile's result
  // A tile has a single channel here, and not all of its columns.
  EXPECT_EQ(plan("4,100,16", 0, 512).Get<GatherParams>().tile, (Dims3{1, 64, 4}));

  // Not even one line fits.
  EXPECT_EQ(plan("1024,2", 0, 512).failure, "Gather: TileSetup fails.");
  // The DSP can't gather along the batch, which is the record's axis 3.
  EXPECT_EQ(plan("1,1,1,4", 0, 512).failure, "Gather: Invalid axis = 3. Gather: TileSetup fails.");
}

TEST(VpuMovementsTest, SlicesStayInsideOfTheirInput) {
  using testing::ElementsAre;
  // Of the rows, the slice takes 4, 2 and 0, and of the columns 1 and 6. The record has the columns
  // first, and then the rows. The end is one stride behind the last element, but never below -1.
  const auto params = PlanVpuCommand<StridedSliceLayer>("u8a[9,12] i32{4,1} i32{-2,5} -> u8a[3,2]")
                          .Get<SliceParams>();
  EXPECT_THAT(ToVector(params.begins), ElementsAre(1, 4, 0, 0));
  EXPECT_THAT(ToVector(params.strides), ElementsAre(5, -2, 1, 1));
  EXPECT_THAT(ToVector(params.ends), ElementsAre(11, -1, 1, 1));
  EXPECT_EQ(params.memTileSize, 256u);  // two buffers of 9 * 12 bytes, rounded up to 128
  EXPECT_EQ(params.bankInd, 1);         // the larger bank

  // These slices take 3 of 9 elements.
  const auto getFailure = [](const std::string& begin, const std::string& stride) {
    return PlanVpuCommand<StridedSliceLayer>("u8a[9] i32{" + begin + "} i32{" + stride +
                                             "} -> u8a[3]")
        .failure;
  };
  EXPECT_EQ(getFailure("4", "2"), "");  // the elements 4, 6 and 8
  EXPECT_EQ(getFailure("5", "2"), "SliceBase: begin 5 and stride 2 lead outside axis 0");
  EXPECT_EQ(getFailure("3", "-2"), "SliceBase: begin 3 and stride -2 lead outside axis 0");
  EXPECT_EQ(getFailure("3", "0"), "SliceBase: begin 3 and stride 0 lead outside axis 0");
}

TEST(VpuMovementsTest, SplitRecordsHaveAxisAndExtents) {
  const auto params =
      PlanVpuCommand<SplitLayer>("u8a[1,1,12,4] -> u8a[1,1,4,4]x3", [](SplitLayer& layer) {
        layer.axis = 2;
      }).Get<SplitParams>();
  // The record has the innermost axis first, and counts axes in this order, too.
  EXPECT_EQ(params.axis, 1);
  EXPECT_EQ(params.numOutputs, 3);
  EXPECT_THAT(ToVector(params.input), testing::ElementsAre(4, 12, 1, 1));
  // The extent of each part along the axis. There is room for six parts.
  EXPECT_THAT(ToVector(params.output), testing::ElementsAre(4, 4, 4, 0, 0, 0));
}

// A TileLayer repeats a tensor. The DSP reads as many rows at a time as fit into the smaller memory
// bank, which has 2500 bytes.
TEST(VpuMovementsTest, RepeatedTensorsAreCutIntoTiles) {
  const auto plan = [](const std::string& extents) {
    return PlanVpuCommand<TileLayer>("u8a[" + extents + "] i32{1,1,1,1} -> u8a[" + extents + "]",
                                     {}, LocalMemory(2500, 4096, /*isContiguous=*/true));
  };
  // A row has 10 * 10 bytes, so 25 rows fit. Each of the two images has 100 rows.
  const auto params = plan("2,100,10,10").Get<TileParams>();
  EXPECT_EQ(params.tile, (Dims3{10, 10, 25}));
  EXPECT_EQ(params.TileNo, (Dims4{1, 1, 4, 2}));  // the number of tiles along each axis
  EXPECT_EQ(params.TotTiles, 8u);
  EXPECT_EQ(params.MaxInTileSize, 2500u);
  EXPECT_EQ(params.doubleBuf, 1);
  // A single row is too large.
  EXPECT_EQ(plan("1,1,251,10").failure, "Tile: TileSetup fails.");
}

TEST(VpuMovementsTest, TransposeTilesFitTheMemory) {
  const auto params = PlanVpuCommand<TransposeLayer>("u8a[2,160,200] i32{0,2,1} -> u8a[2,200,160]")
                          .Get<TransposeParams>();
  // The last two axes are swapped. The record has the innermost axis first.
  EXPECT_THAT(ToVector(params.order), testing::ElementsAre(1, 0, 2, 3));
  EXPECT_EQ(params.tile, (Dims4{200, 160, 2, 1}));
  EXPECT_EQ(params.memTileSize, 64000u);  // the largest tile that the DSP gets

  // This tensor has one byte more, so it is cut. Two buffers share the smaller bank, in which 128
  // bytes stay free: (101040 - 128) / 2 = 50456.
  const auto cut = PlanVpuCommand<TransposeLayer>("u8a[64001,1] i32{1,0} -> u8a[1,64001]")
                       .Get<TransposeParams>();
  EXPECT_EQ(cut.tile, (Dims4{1, 50456, 1, 1}));
}

}  // namespace
}  // namespace quiren::vpu
