#include <gmock/gmock.h>

#include "tests/support/VpuCommands.h"

namespace quiren::vpu {
namespace {

using namespace qir;
using test::PlanVpuCommand;

TEST(VpuDetectionEnginesTest, BoxNmsRecordsHaveThresholds) {
  // `type` is the type of the scores, and `boxes` that of the coordinates. 8-bit scores have a
  // scale of 1/256 and a zero point of 128.
  const auto planAt = [](float threshold, const std::string& type, const std::string& boxes) {
    const auto set = [=](BoxNmsLimitLayer& layer) {
      layer.scoreThreshold = threshold;
      layer.nmsScoreThreshold = 0.7f;
      layer.IoUThreshold = 0.5f;
      layer.maxNumBox = 9;
    };
    return PlanVpuCommand<BoxNmsLimitLayer>(
        fmt::format("{0}[4,2]{2} {1}[4,8] i32[4] -> {0}[5]{2} {1}[5,4] i32[5] i32[5]", type, boxes,
                    type == "f16" ? "" : "*0.00390625+128"),
        set);
  };
  const auto plan = [&](const std::string& type, const std::string& boxes) {
    const auto command = planAt(0.4f, type, boxes);
    EXPECT_EQ(command.failure, "");
    EXPECT_EQ(command.record.opVersion, 0x200);  // 2.0
    return command.Get<BoxNmsParams>();
  };

  // For 8-bit scores, the record has the thresholds as integers.
  const auto quantised = plan("u8a", "u16a");
  EXPECT_EQ(quantised.scoreThreshold, 230);  // 0.4 * 256 + 128, without its fraction
  EXPECT_EQ(quantised.nmsThreshold, 307);    // 0.7 * 256 + 128, without its fraction
  EXPECT_EQ(quantised.IoUThreshold, 16384);  // 0.5 with 15 bits behind the point
  EXPECT_EQ(float{quantised.F32_scoreThreshold}, 0);
  EXPECT_EQ(quantised.roiDims, 4);  // coordinates of a box
  EXPECT_EQ(quantised.outNumRois, 5u);

  // For scores in half precision, it has them as floats, in other fields.
  const auto halfPrecision = plan("f16", "f16");
  EXPECT_EQ(halfPrecision.scoreThreshold, 0);
  EXPECT_EQ(halfPrecision.IoUThreshold, 0);
  EXPECT_EQ(float{halfPrecision.F32_scoreThreshold}, 0.4f);

  // The largest 8-bit score, (255 - 128) / 256, is below a threshold of 0.7.
  EXPECT_EQ(planAt(0.7f, "f16", "f16").failure, "");
  EXPECT_EQ(planAt(0.7f, "u8a", "u16a").failure,
            "BoxNmsLimit: scoreThreshold (0.7) is above all scores.");
}

TEST(VpuDetectionEnginesTest, HeatmapTilesFitTheMemory) {
  // There is a heat map of 56 x 56 bytes for each of the `points` key points of each box.
  const auto plan = [](uint32_t boxes, uint32_t points, const LocalMemory& memory) {
    return PlanVpuCommand<HeatmapMaxKeyLayer>(
               fmt::format("u8a[{0},56,56,{1}] u16a[{0},4] -> u8a[{0},{1}] u16a[{0},{1},2]", boxes,
                           points),
               {}, memory)
        .Get<HeatmapParams>();
  };
  const auto whole = plan(/*boxes=*/1, /*points=*/17, test::kVpuMemory);
  // 1 / 56 as a fixed-point number: 18725 * 2^-20.
  EXPECT_EQ(whole.oneByHeatmapSizeShift, 20);
  EXPECT_EQ(whole.oneByHeatmapSizeScale, 18725);
  EXPECT_EQ(whole.inTile, (Dims4{17, 56, 56, 1}));  // points, width, height, boxes

  // The larger bank has room for five maps, beside the 64 bytes that stay free. So a tile has all
  // maps of two boxes if a box has two maps, or five maps of one box if a box has eight.
  const LocalMemory memory(4096, 64 + 5 * 56 * 56, /*isContiguous=*/true);
  EXPECT_EQ(plan(/*boxes=*/9, /*points=*/2, memory).inTile, (Dims4{2, 56, 56, 2}));
  EXPECT_EQ(plan(/*boxes=*/9, /*points=*/8, memory).inTile, (Dims4{5, 56, 56, 1}));
  // The result has two coordinates for each of these five maps.
  EXPECT_EQ(plan(/*boxes=*/9, /*points=*/8, memory).outTile, (Dims4{2, 5, 1, 1}));
}

TEST(VpuDetectionEnginesTest, ProposalRecordsLimitTheNumberOfBoxes) {
  // The layer proposes 9 boxes at each of 10 x 10 pixels, and selects up to `count` of them. 0
  // stands for no limit.
  const auto plan = [](int32_t count) {
    return PlanVpuCommand<GenerateProposalsLayer>(
        "u8a[1,10,10,9] u8a[1,10,10,36]*0.5 i16s[9,4]*0.125 u16a[1,2]*0.125 -> "
        "u8a[7] u16a[7,4]*0.125 i32[7]",
        [=](GenerateProposalsLayer& layer) {
          layer.spatialWidth = layer.spatialHeight = 16;
          layer.iouThreshold = 0.5f;
          layer.postNMSTopN = count;
        });
  };
  EXPECT_EQ(plan(0).failure, "");
  const auto params = plan(0).Get<ProposalParams>();
  EXPECT_EQ(params.num_rois, 9 * 10 * 10);
  EXPECT_EQ(params.post_nms_topn, 899);  // without a limit, the record has one less than all boxes
  EXPECT_EQ(params.spatial_scaleX, 16 << 20);  // `spatialWidth` with 20 bits behind the point
  EXPECT_EQ(params.threshold_nms, 16384);      // `iouThreshold` with 15 bits behind the point
  EXPECT_EQ(plan(100).Get<ProposalParams>().post_nms_topn, 100);
  // The memory has no room for so many selected boxes.
  EXPECT_EQ(plan(1 << 20).failure,
            "GenerateProposals: Total buffer size is too large to fit in local memory. "
            "GenerateProposals: TileSetup fails.");
}

// The layer cuts 3 boxes out of an image of 20 x 20 pixels with 32 channels, and resizes each to
// 7 x 7 pixels.
TEST(VpuDetectionEnginesTest, CropTilesFitTheMemory) {
  const auto plan = [](const LocalMemory& memory) {
    return PlanVpuCommand<CropAndResizeLayer>("u8a[1,20,20,32] u16a[3,4] i32[3] -> u8a[3,7,7,32]",
                                              {}, memory);
  };
  const auto params = plan(test::kVpuMemory).Get<FirstRoiAlignParams>();
  EXPECT_EQ(params.inTile, (Dims3{32, 20, 20}));
  EXPECT_EQ(params.outTile, (Dims4{32, 7, 7, 3}));
  // 1 / 7 as a fixed-point number: 18725 * 2^-17.
  EXPECT_EQ(params.oneByPooledWidthShift, 17);
  EXPECT_EQ(params.oneByPooledWidthScale, 18725);
  EXPECT_EQ(params.banksInfo.banksMode, kSplitBanks);

  // The larger bank has room for 10 of the 32 channels, beside the buffers that any tile needs.
  constexpr uint32_t kBoxes = 3 * 64;                    // two buffers for boxes, one for indexes
  constexpr uint32_t kSamples = (4 * 7) * (4 * 7) * 16;  // 4 x 4 samples of 16 bytes for each pixel
  constexpr uint32_t kReserve = 5 * 64;  // for rounding up the sizes of five buffers
  constexpr uint32_t kTenChannels = 10 * 20 * 20;
  const auto cut =
      plan(LocalMemory(kSamples + kBoxes + kReserve + kTenChannels, 2048, /*isContiguous=*/true));
  EXPECT_EQ(cut.Get<FirstRoiAlignParams>().inTile, (Dims3{10, 20, 20}));

  // The samples alone are too large for these banks.
  EXPECT_EQ(plan(LocalMemory(4096, 4096, /*isContiguous=*/true)).failure,
            "CropAndResize: TileSetup fails.");
}

}  // namespace
}  // namespace quiren::vpu
