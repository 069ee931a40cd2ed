#include <gmock/gmock.h>

#include "proprietary/backends/vpu/engines/PlanTiles.h"

namespace quiren::vpu {
namespace {

TEST(VpuPlanTilesTest, BatchToSpaceTilesFitTheBank) {
  BatchNSpaceParams params;
  params.opType = 1;
  params.input = {8, 5, 6, 4};
  params.blockSizeW = params.blockSizeH = 2;
  ASSERT_TRUE(PlanTiles(params, 960));
  EXPECT_EQ(params.memTileSize, 960u);
  EXPECT_EQ(params.inTile, (Dims4{8, 5, 6, 4}));
  EXPECT_EQ(params.outTile, (Dims4{8, 10, 12, 1}));
  // First, there is room for 4 rows of 160 bytes, and then for no more than one column of one
  // channel.
  ASSERT_TRUE(PlanTiles(params, 128 + 640));
  EXPECT_EQ(params.inTile, (Dims4{8, 5, 4, 4}));
  ASSERT_TRUE(PlanTiles(params, 128));
  EXPECT_EQ(params.inTile, (Dims4{1, 1, 1, 4}));
  EXPECT_FALSE(PlanTiles(params, 63));
}

TEST(VpuPlanTilesTest, SpaceToBatchTilesIncludePadding) {
  BatchNSpaceParams params;
  params.input = {8, 5, 6, 1};
  params.blockSizeW = 3, params.blockSizeH = 2;
  params.input_pad_low[0] = 1;
  ASSERT_TRUE(PlanTiles(params, 1000));
  EXPECT_EQ(params.inTile, (Dims4{8, 6, 6, 1}));
  EXPECT_EQ(params.outTile, (Dims4{8, 2, 3, 6}));
  ASSERT_TRUE(PlanTiles(params, 128 + 100));
  EXPECT_EQ(params.inTile, (Dims4{8, 6, 2, 1}));
}

TEST(VpuPlanTilesTest, DepthToSpaceTilesFitTheBank) {
  DepthNSpaceParams params;
  params.opType = 1;
  params.input = {16, 4, 4};
  params.batch = 1;
  params.blockSize = 2;
  ASSERT_TRUE(PlanTiles(params, 256));
  EXPECT_EQ(params.inTile, (Dims3{16, 4, 4}));
  EXPECT_EQ(params.outTile, (Dims3{4, 8, 8}));
  params.batch = 2;  // shrinks even though it fits
  ASSERT_TRUE(PlanTiles(params, 256));
  EXPECT_EQ(params.inTile, (Dims3{16, 4, 2}));
}

TEST(VpuPlanTilesTest, ElementWiseTilesFitBothBanks) {
  ElementwiseParams params;
  params.inputA = {16, 8, 8};
  params.inputB = {16, 1, 1};
  params.output = {16, 8, 8};
  params.batchA = params.batchB = params.batch = 1;
  params.elemSize = 1;
  ASSERT_TRUE(PlanTiles(params, LocalMemory(1088, 1024, true)));
  EXPECT_EQ(params.outpTile, (Dims3{16, 8, 8}));
  EXPECT_EQ(params.memTileSize, 1024u + 1024 + 64);
  // The bank keeps 192 bytes in reserve, and has 272 for each row.
  ASSERT_TRUE(PlanTiles(params, LocalMemory(1024, 1024, true)));
  EXPECT_EQ(params.outpTile, (Dims3{16, 8, 3}));
  EXPECT_EQ(params.memTileSize, 384u + 64 + 384);
  params.type = 4;
  ASSERT_TRUE(PlanTiles(params, LocalMemory(1024, 1024, true)));
  EXPECT_EQ(params.outpTile, (Dims3{16, 8, 2}));
  EXPECT_EQ(params.memTileSize, 256u + 64 + 2 * 256);
}

TEST(VpuPlanTilesTest, ConversionTilesFitTheBanks) {
  DequantizeParams dequantize;
  dequantize.input = {10, 10, 10, 1};
  dequantize.outEleSize = 2;
  dequantize.dramSize[0] = dequantize.dramSize[1] = 1600;
  dequantize.lutDqSize = 512;
  ASSERT_TRUE(PlanTiles(dequantize));
  EXPECT_EQ(dequantize.bankIdx, 1);
  EXPECT_EQ(dequantize.doubleBuf, 1);
  EXPECT_EQ(dequantize.TileSize, 1088u);
  EXPECT_EQ(dequantize.TotTiles, 2u);
  dequantize.lutDqSize = 1600;
  EXPECT_FALSE(PlanTiles(dequantize));

  TypeConvertParams convert;
  convert.input = {10, 10, 10};
  ASSERT_TRUE(PlanTiles(convert, LocalMemory(1000, 1200, true)));
  EXPECT_EQ(convert.tileShape, 432u);
  EXPECT_EQ(convert.tileNumber, 3u);
}

TEST(VpuPlanTilesTest, SoftMaxJoinsAsManyImagesAsFit) {
  uint32_t total;
  EXPECT_EQ(CheckMemoryBudget(true, 100, 1280, total),
            "totalSizeWithDB = 1280, exceeds memory budget = 1280");
  EXPECT_EQ(CheckMemoryBudget(true, 100, 1281, total), "");
  EXPECT_EQ(total, 1280u);
  EXPECT_EQ(CountJoinedImages(10, 12, 64, 4096, 0.1), 6u);
  EXPECT_EQ(CountJoinedImages(10, 12, 64, 1024 + 512, 0.1), 3u);
  EXPECT_EQ(CountJoinedImages(30000, 12, 64, 4096, 0.1), 2u);
  EXPECT_EQ(CountJoinedImages(10, 7, 64, 1536, 0.2), 1u);
}

TEST(VpuPlanTilesTest, BilinearTilesFitTheBank) {
  FirstResizeParams params;
  params.inputH = 4, params.inputW = 6, params.inputC = 100;
  params.outputH = 8, params.outputW = 12;
  struct Case {
    uint32_t bank, channels, rows, input, total;
  };
  for (const Case& item : std::initializer_list<Case>{
           {3008 + 9600, 100, 8, 6 * 5 * 100, 3008 + 9600},
           {3008 + 9600 - 1, 100, 7, 6 * 5 * 100, 3008 + 8448},
           // With all 100 channels, not even one row fits.
           {3007, 64, 1, 6 * 3 * 64, 1152 + 768},
           // A single channel is read with a border around it.
           {192, 1, 8, 8 * 6, 64 + 128},
           {128, 1, 5, 8 * 5, 64 + 64},
       }) {
    SCOPED_TRACE(item.bank);
    ASSERT_TRUE(PlanTiles(params, item.bank));
    EXPECT_EQ(params.workChannels, item.channels);
    EXPECT_EQ(params.outputTileHeight, item.rows);
    EXPECT_EQ(params.inputBufferSize, item.input);
    EXPECT_EQ(params.totalAllocatedSizeInBank0, item.total);
    EXPECT_EQ(params.totalAllocatedSizeInBank1, item.total);
  }
  EXPECT_FALSE(PlanTiles(params, 127));
}

}  // namespace
}  // namespace quiren::vpu
