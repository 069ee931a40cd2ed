#include <gmock/gmock.h>

#include "tests/support/VpuCommands.h"

namespace quiren::vpu {
namespace {

using namespace qir;
using test::PlanVpuCommand;

// Returns the command for a ResizeLayer. `isAligned` stands for aligned corners: the first and the
// last pixels of both images lie on each other.
test::VpuCommand PlanResize(const std::string& text, ResizeMode mode, bool isAligned = false,
                            const LocalMemory& memory = test::kVpuMemory) {
  return PlanVpuCommand<ResizeLayer>(
      text, [=](ResizeLayer& layer) { layer.mode = mode, layer.alignCorners = isAligned; }, memory);
}

// The scale is the distance between neighbouring pixels of the result, in pixels of the operand.
TEST(VpuResizingTest, NearestScaleDependsOnAlignment) {
  const auto getScale = [](const std::string& text, bool isAligned) {
    return PlanResize(text, ResizeMode::kNearest, isAligned).Get<NearestParams>().fscaleW;
  };
  const std::string doubled = "u8a[1,4,4,1] -> u8a[1,8,8,1]";
  EXPECT_EQ(getScale(doubled, /*isAligned=*/false), 0.5f);
  // From the first to the last pixel, there are 3 steps in the operand, and 7 in the result.
  EXPECT_EQ(getScale(doubled, /*isAligned=*/true), 3 / 7.0f);
  // A result with one column has no such steps, so its scale is the ratio of the widths, 4 / 1.
  EXPECT_EQ(getScale("u8a[1,4,4,1] -> u8a[1,8,1,1]", /*isAligned=*/true), 4);
}

// The DSP converts the elements only if the result has another scale or zero point than the
// operand.
TEST(VpuResizingTest, OnlyOtherQuantisationsAreRescaled) {
  const auto same = PlanResize("u8a[1,4,4,1]*0.5+3 -> u8a[1,8,8,1]*0.5+3", ResizeMode::kNearest)
                        .Get<NearestParams>();
  EXPECT_EQ(same.doRequant, 0);
  EXPECT_EQ(same.zeroPtInput, 0);  // unused, so it isn't the operand's 3

  const auto other = PlanResize("u8a[1,4,4,1]*0.5+3 -> u8a[1,8,8,1]*1+4", ResizeMode::kNearest)
                         .Get<NearestParams>();
  EXPECT_EQ(other.doRequant, 1);
  EXPECT_EQ(other.zeroPtOutput, 4);
  // The factor from the scale 0.5 to the scale 1 is 0.5. The multiplier has 31 bits behind the
  // point, so 2^30 stands for 0.5. The DSP shifts the elements to the left by 20 bits before it
  // multiplies them, and `outShift` shifts them back.
  EXPECT_EQ(other.outMultiplier, 1 << 30);
  EXPECT_EQ(other.outShift, 20);
}

TEST(VpuResizingTest, NearestTilesHoldTheRowsThatTheyRead) {
  const auto plan = [](const std::string& text, bool isAligned = false) {
    return PlanResize(text, ResizeMode::kNearest, isAligned,
                      LocalMemory(4096, 8192, /*isContiguous=*/true))
        .Get<NearestParams>();
  };

  // The result is four times as large as the operand, but the larger bank only twice as large as
  // the smaller one. So the result limits the tiles: they can take half of the smaller bank, 2048
  // bytes. A row of the result takes 64 * 4 bytes, so a tile has 8 rows.
  const auto params = plan("u8a[1,32,32,4] -> u8a[1,64,64,4]");
  EXPECT_EQ(params.tileOut, (Dims3{4, 64, 8}));
  EXPECT_EQ(params.tileIn, (Dims3{4, 32, 5}));
  EXPECT_EQ(params.tileNo, (Dims3{1, 1, 8}));
  EXPECT_EQ(params.doubleBuf, 1);

  // Here, 2048 bytes are 5 rows of 96 * 4 bytes. The second tile, rows 5 to 9 of the result,
  // repeats the rows 1 to 3 of the operand. So a tile needs 3 rows of the operand.
  const auto tripled = plan("u8a[1,32,32,4] -> u8a[1,96,96,4]");
  EXPECT_EQ(tripled.tileOut, (Dims3{4, 96, 5}));
  EXPECT_EQ(tripled.tileIn, (Dims3{4, 32, 3}));

  // Here, the operand is much larger than the result, and limits the tiles. They can take half of
  // the larger bank, 4096 bytes: 5 rows of 200 * 4 bytes. From 5 rows, the DSP can always compute 9
  // rows of the result, but not 10: rows 10 to 19 would read six rows, 5 to 10.
  const auto stretched = plan("u8a[1,33,200,4] -> u8a[1,65,1,4]", /*isAligned=*/true);
  EXPECT_EQ(stretched.tileIn, (Dims3{4, 200, 5}));
  EXPECT_EQ(stretched.tileOut, (Dims3{4, 1, 9}));

  // The result limits the tiles, which could have a whole row of it, 40 * 28 bytes. But such a tile
  // needs 200 * 28 bytes of the operand, and half of the larger bank only has room for 146 * 28.
  const auto narrowed = plan("u8a[1,2,200,28] -> u8a[1,6,40,28]");
  EXPECT_EQ(narrowed.tileOut, (Dims3{28, 29, 1}));
  EXPECT_EQ(narrowed.tileIn, (Dims3{28, 146, 1}));

  // Both images are small enough for a single tile.
  EXPECT_EQ(plan("u8a[1,4,8,4] -> u8a[1,8,4,4]").totTiles, 1u);
}

// The DSP has two operations for bilinear resizing. RESZBILINR needs memory for whole rows, and
// can't have aligned corners. RESZBILINRV2 is for all other cases.
TEST(VpuResizingTest, BilinearOperationDependsOnAlignmentAndMemory) {
  const std::string text = "u8a[1,100,100,64] -> u8a[1,50,50,64]";
  const auto plain = PlanResize(text, ResizeMode::kBilinear);
  EXPECT_EQ(plain.record.opType, OpType::RESZBILINR);
  EXPECT_EQ(plain.Get<FirstResizeParams>().workChannels, 64u);
  EXPECT_EQ(PlanResize(text, ResizeMode::kBilinear, /*isAligned=*/true).record.opType,
            OpType::RESZBILINRV2);

  // A row of the result and two of the operand take 64 * (50 + 2 * 100) = 16000 bytes, one more
  // than the smaller bank has.
  const LocalMemory memory(15999, 20000, /*isContiguous=*/true);
  const auto cut = PlanResize(text, ResizeMode::kBilinear, /*isAligned=*/false, memory);
  EXPECT_EQ(cut.record.opType, OpType::RESZBILINRV2);
  const auto params = cut.Get<BilinearParams>();
  // Two tiles of the operand must fit into the larger bank. So a tile can have 10000 bytes, and has
  // 64 * 31 * 5 = 9920.
  EXPECT_EQ(params.tileOut, (Dims3{64, 14, 1}));
  EXPECT_EQ(params.tileIn, (Dims3{64, 31, 5}));
}

// A RoiAlignLayer interpolates a small feature map from each box of an image, here from three
// boxes.
TEST(VpuResizingTest, RoiAlignRecordsHaveFactorsAndTiles) {
  // `map` has the rows and columns of the image, and `width` is the width of the results.
  const auto plan = [](const std::string& map, uint32_t width) {
    return PlanVpuCommand<RoiAlignLayer>(
        fmt::format("u8a[1,{},5]*0.5 u16a[3,4]*0.125 i32[3] -> u8a[3,7,{},5]*0.25", map, width),
        [](RoiAlignLayer& layer) {
          layer.widthRatio = 2, layer.heightRatio = 4;
          layer.samplingWidth = layer.samplingHeight = 2;
        });
  };
  const auto params = plan("20,30", 2).Get<RoiAlignParams>();
  EXPECT_EQ(params.output, (Dims4{5, 2, 7, 3}));
  EXPECT_EQ(params.oneByPooledWidthScale, 1u << 30);  // 1 / 2, with 31 bits behind the point

  // Interpolated elements have 8 bits behind the point. So the factor from the scale 0.5 to the
  // scale 0.25 is 2 / 256, that is, 0.5 * 2^-6. With 31 bits behind the point, 2^30 stands for 0.5.
  EXPECT_EQ(params.multiplierScale, 1 << 30);
  EXPECT_EQ(params.multiplierShift, -6);

  EXPECT_EQ(params.inTile, (Dims3{5, 30, 20}));
  EXPECT_EQ(params.isTempallocated, 1);  // there is room for the positions of all samples

  // 1 / 1 would be 2^31, which is one too many for the 31 bits.
  EXPECT_EQ(plan("20,30", 1).Get<RoiAlignParams>().oneByPooledWidthScale, 0x7FFFFFFFu);

  // Both banks together have 205488 bytes: enough for three channels of 200 * 300 bytes, but not
  // for a single one of 500 * 420 bytes.
  EXPECT_EQ(plan("200,300", 1).Get<RoiAlignParams>().inTile, (Dims3{3, 300, 200}));
  EXPECT_EQ(plan("500,420", 1).failure, "RoiAlignV2: TileSetup fails.");
}

}  // namespace
}  // namespace quiren::vpu
