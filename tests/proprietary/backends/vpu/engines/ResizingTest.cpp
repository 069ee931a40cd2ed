#include <gmock/gmock.h>

#include "tests/support/VpuCommands.h"

namespace quiren::vpu {
namespace {

using namespace qir;
using test::PlanVpuCommand;

test::VpuCommand PlanResize(const std::string& text, ResizeMode mode, bool isAligned = false,
                            const LocalMemory& memory = test::kVpuMemory) {
  return PlanVpuCommand<ResizeLayer>(
      text, [=](ResizeLayer& layer) { layer.mode = mode, layer.alignCorners = isAligned; }, memory);
}

TEST(VpuResizingTest, NearestScaleDependsOnAlignment) {
  const auto getScale = [](const std::string& text, bool isAligned) {
    return PlanResize(text, ResizeMode::kNearest, isAligned).Get<NearestParams>().fscaleW;
  };
  const std::string doubled = "u8a[1,4,4,1] -> u8a[1,8,8,1]";
  EXPECT_EQ(getScale(doubled, false), 0.5f);
  EXPECT_EQ(getScale(doubled, true), 3 / 7.0f);
  EXPECT_EQ(getScale("u8a[1,4,4,1] -> u8a[1,8,1,1]", true), 4);
}

TEST(VpuResizingTest, OnlyOtherQuantisationsAreRescaled) {
  const auto same = PlanResize("u8a[1,4,4,1]*0.5+3 -> u8a[1,8,8,1]*0.5+3", ResizeMode::kNearest)
                        .Get<NearestParams>();
  EXPECT_EQ(same.doRequant, 0);
  EXPECT_EQ(same.zeroPtInput, 0);
  const auto other = PlanResize("u8a[1,4,4,1]*0.5+3 -> u8a[1,8,8,1]*1+4", ResizeMode::kNearest)
                         .Get<NearestParams>();
  EXPECT_EQ(other.doRequant, 1);
  EXPECT_EQ(other.zeroPtOutput, 4);
  EXPECT_EQ(other.outMultiplier, 1 << 30);
  EXPECT_EQ(other.outShift, 20);
}

TEST(VpuResizingTest, NearestTilesHoldTheRowsThatTheyRead) {
  const auto plan = [](const std::string& text, bool isAligned = false) {
    return PlanResize(text, ResizeMode::kNearest, isAligned, LocalMemory(4096, 8192, true))
        .Get<NearestParams>();
  };
  // The result is four times as large, and the larger bank twice: it decides, with half of that.
  const auto params = plan("u8a[1,32,32,4] -> u8a[1,64,64,4]");
  EXPECT_EQ(params.tileOut, (Dims3{4, 64, 8}));
  EXPECT_EQ(params.tileIn, (Dims3{4, 32, 5}));
  EXPECT_EQ(params.tileNo, (Dims3{1, 1, 8}));
  EXPECT_EQ(params.doubleBuf, 1);
  // Rows 5 to 9 repeat rows 1 to 3.
  const auto tripled = plan("u8a[1,32,32,4] -> u8a[1,96,96,4]");
  EXPECT_EQ(tripled.tileOut, (Dims3{4, 96, 5}));
  EXPECT_EQ(tripled.tileIn, (Dims3{4, 32, 3}));
  // Here the larger operand decides. Rows 10 to 19 would read six, 5 to 10.
  const auto stretched = plan("u8a[1,33,200,4] -> u8a[1,65,1,4]", /*isAligned=*/true);
  EXPECT_EQ(stretched.tileIn, (Dims3{4, 200, 5}));
  EXPECT_EQ(stretched.tileOut, (Dims3{4, 1, 9}));
  EXPECT_EQ(plan("u8a[1,4,8,4] -> u8a[1,8,4,4]").totTiles, 1u);
}

TEST(VpuResizingTest, BilinearOperationDependsOnAlignmentAndMemory) {
  const std::string text = "u8a[1,100,100,64] -> u8a[1,50,50,64]";
  const auto plain = PlanResize(text, ResizeMode::kBilinear);
  EXPECT_EQ(plain.record.opType, OpType::RESZBILINR);
  EXPECT_EQ(plain.Get<FirstResizeParams>().workChannels, 64u);
  EXPECT_EQ(PlanResize(text, ResizeMode::kBilinear, true).record.opType, OpType::RESZBILINRV2);
  // A row of the result and two of the operand don't fit.
  const auto cut = PlanResize(text, ResizeMode::kBilinear, false, LocalMemory(15999, 20000, true));
  EXPECT_EQ(cut.record.opType, OpType::RESZBILINRV2);
  const auto params = cut.Get<BilinearParams>();
  EXPECT_EQ(params.tileOut, (Dims3{64, 14, 1}));
  EXPECT_EQ(params.tileIn, (Dims3{64, 31, 5}));
}

TEST(VpuResizingTest, RoiAlignRecordsHaveFactorsAndTiles) {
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
  EXPECT_EQ(params.oneByPooledWidthScale, 1u << 30);
  EXPECT_EQ(params.multiplierScale, 1 << 30);  // 2 / 256
  EXPECT_EQ(params.multiplierShift, -6);
  EXPECT_EQ(params.inTile, (Dims3{5, 30, 20}));
  EXPECT_EQ(params.isTempallocated, 1);
  EXPECT_EQ(plan("20,30", 1).Get<RoiAlignParams>().oneByPooledWidthScale, 0x7FFFFFFFu);
  EXPECT_EQ(plan("200,300", 1).Get<RoiAlignParams>().inTile, (Dims3{3, 300, 200}));
  EXPECT_EQ(plan("500,420", 1).failure, "RoiAlignV2: TileSetup fails.");
}

}  // namespace
}  // namespace quiren::vpu
