#include <gmock/gmock.h>

#include "tests/support/VpuCommands.h"

namespace quiren::vpu {
namespace {

using namespace qir;
using test::PlanVpuCommand;

TEST(VpuDetectionEnginesTest, BoxNmsRecordsHaveThresholds) {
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
    EXPECT_EQ(command.record.opVersion, 512);
    return command.Get<BoxNmsParams>();
  };
  const auto bytes = plan("u8a", "u16a");
  EXPECT_EQ(bytes.scoreThreshold, 230);
  EXPECT_EQ(bytes.nmsThreshold, 307);
  EXPECT_EQ(bytes.IoUThreshold, 16384);
  EXPECT_EQ(float{bytes.F32_scoreThreshold}, 0);
  EXPECT_EQ(bytes.roiDims, 4);
  EXPECT_EQ(bytes.outNumRois, 5u);
  const auto halves = plan("f16", "f16");
  EXPECT_EQ(halves.scoreThreshold, 0);
  EXPECT_EQ(halves.IoUThreshold, 0);
  EXPECT_EQ(float{halves.F32_scoreThreshold}, 0.4f);
  // The largest 8-bit score is below this threshold.
  EXPECT_EQ(planAt(0.7f, "f16", "f16").failure, "");
  EXPECT_EQ(planAt(0.7f, "u8a", "u16a").failure,
            "BoxNmsLimit: scoreThreshold (0.7) is above all scores.");
}

TEST(VpuDetectionEnginesTest, HeatmapTilesFitTheMemory) {
  const auto plan = [](uint32_t boxes, uint32_t points, const LocalMemory& memory) {
    return PlanVpuCommand<HeatmapMaxKeyLayer>(
               fmt::format("u8a[{0},56,56,{1}] u16a[{0},4] -> u8a[{0},{1}] u16a[{0},{1},2]", boxes,
                           points),
               {}, memory)
        .Get<HeatmapParams>();
  };
  const auto whole = plan(1, 17, test::kVpuMemory);
  EXPECT_EQ(whole.oneByHeatmapSizeShift, 20);
  EXPECT_EQ(whole.oneByHeatmapSizeScale, 18725);
  EXPECT_EQ(whole.inTile, (Dims4{17, 56, 56, 1}));
  // Each map has 3136 bytes, and five fit. A tile has all maps of some boxes, or some maps of one
  // box.
  const LocalMemory memory(4096, 64 + 5 * 3136, true);
  EXPECT_EQ(plan(9, 2, memory).inTile, (Dims4{2, 56, 56, 2}));
  EXPECT_EQ(plan(9, 8, memory).inTile, (Dims4{5, 56, 56, 1}));
  EXPECT_EQ(plan(9, 8, memory).outTile, (Dims4{2, 5, 1, 1}));
}

TEST(VpuDetectionEnginesTest, ProposalRecordsLimitTheNumberOfBoxes) {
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
  EXPECT_EQ(params.num_rois, 900);
  EXPECT_EQ(params.post_nms_topn, 899);
  EXPECT_EQ(params.spatial_scaleX, 16 << 20);
  EXPECT_EQ(params.threshold_nms, 16384);
  EXPECT_EQ(plan(100).Get<ProposalParams>().post_nms_topn, 100);
  EXPECT_EQ(plan(1 << 20).failure,
            "GenerateProposals: Total buffer size is too large to fit in local memory. "
            "GenerateProposals: TileSetup fails.");
}

TEST(VpuDetectionEnginesTest, CropTilesFitTheMemory) {
  const auto plan = [](const LocalMemory& memory) {
    return PlanVpuCommand<CropAndResizeLayer>("u8a[1,20,20,32] u16a[3,4] i32[3] -> u8a[3,7,7,32]",
                                              {}, memory);
  };
  const auto params = plan(test::kVpuMemory).Get<FirstRoiAlignParams>();
  EXPECT_EQ(params.inTile, (Dims3{32, 20, 20}));
  EXPECT_EQ(params.outTile, (Dims4{32, 7, 7, 3}));
  EXPECT_EQ(params.oneByPooledWidthShift, 17);
  EXPECT_EQ(params.oneByPooledWidthScale, 18725);
  EXPECT_EQ(params.banksInfo.banksMode, kSplitBanks);
  // The larger bank holds 3 * 64 bytes for the boxes, 12544 for the samples, 320 in reserve, and
  // 400 for each channel.
  const auto cut = plan(LocalMemory(12544 + 192 + 320 + 4000, 2048, true));
  EXPECT_EQ(cut.Get<FirstRoiAlignParams>().inTile, (Dims3{10, 20, 20}));
  EXPECT_EQ(plan(LocalMemory(4096, 4096, true)).failure, "CropAndResize: TileSetup fails.");
}

}  // namespace
}  // namespace quiren::vpu
