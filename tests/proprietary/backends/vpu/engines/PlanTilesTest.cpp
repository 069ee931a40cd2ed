#include <gmock/gmock.h>

#include "proprietary/backends/vpu/engines/PlanTiles.h"

namespace quiren::vpu {
namespace {

// Extents are in the order of the DSP: channels, columns, rows and, in a Dims4, images. Elements
// have one byte unless a test says otherwise. The size of each buffer is rounded up to a multiple
// of 64 bytes. If a tensor is cut, some memory usually stays free for that.

TEST(VpuPlanTilesTest, BatchToSpaceTilesFitTheBank) {
  BatchNSpaceParams params;
  params.opType = 1;            // BatchToSpace
  params.input = {8, 5, 6, 4};  // channels, columns, rows, images: 960 bytes
  params.blockSizeW = params.blockSizeH = 2;
  ASSERT_TRUE(PlanTiles(params, 960));
  EXPECT_EQ(params.memTileSize, 960u);
  EXPECT_EQ(params.inTile, (Dims4{8, 5, 6, 4}));
  EXPECT_EQ(params.outTile, (Dims4{8, 10, 12, 1}));

  // A smaller bank keeps 128 bytes free, and has room for 4 rows of 8 * 5 * 4 bytes. The batch is
  // never cut.
  ASSERT_TRUE(PlanTiles(params, 128 + 640));
  EXPECT_EQ(params.inTile, (Dims4{8, 5, 4, 4}));

  // Beside the free bytes, there is no room at all. Then the smallest tile is tried: one element of
  // each image. Its buffer takes 64 bytes.
  ASSERT_TRUE(PlanTiles(params, 128));
  EXPECT_EQ(params.inTile, (Dims4{1, 1, 1, 4}));
  EXPECT_FALSE(PlanTiles(params, 63));
}

TEST(VpuPlanTilesTest, SpaceToBatchTilesIncludePadding) {
  BatchNSpaceParams params;
  params.input = {8, 5, 6, 1};  // channels, columns, rows, images
  params.blockSizeW = 3, params.blockSizeH = 2;
  params.input_pad_low[0] = 1;  // a sixth column
  ASSERT_TRUE(PlanTiles(params, 1000));
  EXPECT_EQ(params.inTile, (Dims4{8, 6, 6, 1}));
  EXPECT_EQ(params.outTile, (Dims4{8, 2, 3, 6}));  // an image for each pixel of a block
  // The bank keeps 128 bytes free. The other 100 hold one row of blocks, which has 8 * 6 * 2 bytes.
  ASSERT_TRUE(PlanTiles(params, 128 + 100));
  EXPECT_EQ(params.inTile, (Dims4{8, 6, 2, 1}));
  // 256 bytes are enough for the input, but not with its padding, which makes 8 * 6 * 6 bytes.
  ASSERT_TRUE(PlanTiles(params, 256));
  EXPECT_EQ(params.inTile, (Dims4{8, 6, 2, 1}));
}

TEST(VpuPlanTilesTest, DepthToSpaceTilesFitTheBank) {
  DepthNSpaceParams params;
  params.opType = 1;          // DepthToSpace
  params.input = {16, 4, 4};  // channels, columns, rows: 256 bytes
  params.batch = 1;
  params.blockSize = 2;
  ASSERT_TRUE(PlanTiles(params, 256));
  EXPECT_EQ(params.inTile, (Dims3{16, 4, 4}));
  EXPECT_EQ(params.outTile, (Dims3{4, 8, 8}));

  // The tiles of a batch leave 128 bytes free. So its images are cut, although one would just fit.
  // The other 128 bytes hold 2 rows.
  params.batch = 2;
  ASSERT_TRUE(PlanTiles(params, 256));
  EXPECT_EQ(params.inTile, (Dims3{16, 4, 2}));
}

// The second operand is a single pixel of 16 channels, which is repeated.
TEST(VpuPlanTilesTest, ElementWiseTilesFitBothBanks) {
  ElementwiseParams params;
  params.inputA = {16, 8, 8};
  params.inputB = {16, 1, 1};
  params.output = {16, 8, 8};
  params.batchA = params.batchB = params.batch = 1;
  params.elemSize = 1;

  // A single tile: the operands of 1024 + 64 bytes just fit into the larger bank, and the result
  // fits into the smaller one.
  ASSERT_TRUE(PlanTiles(params, LocalMemory(1088, 1024, /*isContiguous=*/true)));
  EXPECT_EQ(params.outpTile, (Dims3{16, 8, 8}));
  EXPECT_EQ(params.memTileSize, 1024u + 1024 + 64);

  // With a smaller bank, operands and result share one bank. It keeps 192 bytes free. Each row
  // takes 128 + 16 bytes for the operands and 128 for the result, so 3 rows fit.
  ASSERT_TRUE(PlanTiles(params, LocalMemory(1024, 1024, /*isContiguous=*/true)));
  EXPECT_EQ(params.outpTile, (Dims3{16, 8, 3}));
  EXPECT_EQ(params.memTileSize, 384u + 64 + 384);

  // A maximum needs two buffers for its result, so only 2 rows fit.
  params.type = 4;
  ASSERT_TRUE(PlanTiles(params, LocalMemory(1024, 1024, /*isContiguous=*/true)));
  EXPECT_EQ(params.outpTile, (Dims3{16, 8, 2}));
  EXPECT_EQ(params.memTileSize, 256u + 64 + 2 * 256);
}

TEST(VpuPlanTilesTest, ConversionTilesFitTheBanks) {
  // The result has 1000 elements of 2 bytes. Its tiles must fit into each of the two banks, in one
  // of them beside a table.
  DequantizeParams dequantize;
  dequantize.input = {10, 10, 10, 1};
  dequantize.outEleSize = 2;
  dequantize.dramSize[0] = dequantize.dramSize[1] = 1600;  // the sizes of the banks
  dequantize.lutDqSize = 512;                              // the size of the table
  ASSERT_TRUE(PlanTiles(dequantize));
  EXPECT_EQ(dequantize.bankIdx, 1);
  EXPECT_EQ(dequantize.doubleBuf, 1);
  EXPECT_EQ(dequantize.TileSize, 1600u - 512);
  EXPECT_EQ(dequantize.TotTiles, 2u);
  // This table leaves no room for a tile.
  dequantize.lutDqSize = 1600;
  EXPECT_FALSE(PlanTiles(dequantize));

  // The smaller bank counts as 992 bytes, a multiple of 32. 128 of them stay free, and two buffers
  // share the rest: (992 - 128) / 2 = 432. So 1000 elements need 3 tiles.
  TypeConvertParams convert;
  convert.input = {10, 10, 10};
  ASSERT_TRUE(PlanTiles(convert, LocalMemory(1000, 1200, /*isContiguous=*/true)));
  EXPECT_EQ(convert.tileShape, 432u);
  EXPECT_EQ(convert.tileNumber, 3u);
}

TEST(VpuPlanTilesTest, SoftMaxNeedsATableAndJoinsAsManyImagesAsFit) {
  // Two buffers for tiles of 100 bytes, and a table: 2 * 128 + 1024 = 1280 bytes. They must be less
  // than the budget.
  constexpr bool kIsDoubleBuffered = true;
  uint32_t total;
  EXPECT_EQ(CheckMemoryBudget(kIsDoubleBuffered, /*size=*/100, /*budget=*/1280, total),
            "totalSizeWithDB = 1280, exceeds memory budget = 1280");
  EXPECT_EQ(CheckMemoryBudget(kIsDoubleBuffered, /*size=*/100, /*budget=*/1281, total), "");
  EXPECT_EQ(total, 1280u);

  // The arguments are the extent of an image, the batch, the bytes of a tile with one image, the
  // size of the bank, and the part of the bank that one image needs. The last one allows up to 10
  // images, but the number must divide the batch.
  EXPECT_EQ(CountJoinedImages(10, 12, 64, 4096, 0.1), 6u);
  // Beside the table of 1024 bytes, two buffers for 4 images would need the whole bank. A byte must
  // stay free.
  EXPECT_EQ(CountJoinedImages(10, 12, 64, 1024 + 512, 0.1), 3u);
  // Joined images may have an extent of up to 65535.
  EXPECT_EQ(CountJoinedImages(30000, 12, 64, 4096, 0.1), 2u);
  // Up to 5 images are allowed, but none of the numbers from 2 to 5 divides 7.
  EXPECT_EQ(CountJoinedImages(10, 7, 64, 1536, 0.2), 1u);
}

// An image of 6 x 4 pixels is enlarged to 12 x 8. A tile has some rows of the result, and memory
// for the rows of the operand from which they are interpolated, and for one row more.
TEST(VpuPlanTilesTest, BilinearTilesFitTheBank) {
  FirstResizeParams params;
  params.inputH = 4, params.inputW = 6, params.inputC = 100;
  params.outputH = 8, params.outputW = 12;
  struct Case {
    uint32_t bank;            // its size
    uint32_t channels, rows;  // of a tile of the result
    uint32_t input;           // bytes of the operand: columns * rows * channels
    uint32_t total;           // bytes of both buffers, each rounded up to a multiple of 64
  };
  for (const Case& item : std::initializer_list<Case>{
           // The whole image just fits, and with a byte less only 7 rows.
           {3008 + 9600, 100, 8, 6 * 5 * 100, 3008 + 9600},
           {3008 + 9600 - 1, 100, 7, 6 * 5 * 100, 3008 + 8448},
           // With all 100 channels, not even one row fits. The next choice is 64 channels.
           {3007, 64, 1, 6 * 3 * 64, 1152 + 768},
           // The last choice is a single channel. It needs room for two more columns and one more
           // row of the operand.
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
