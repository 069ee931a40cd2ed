#include <gmock/gmock.h>

#include "tests/support/VpuCommands.h"

namespace quiren::vpu {
namespace {

using namespace qir;
using test::PlanVpuCommand;

TEST(VpuReductionsTest, MeanRecordsHaveAxesAndExtents) {
  struct Case {
    std::string extents, axes;
    Dims4 output;
    uint32_t config, accumulators;
  };
  for (const Case& c : std::vector<Case>{{"1,7,7,64", "1,2", {64, 1, 1, 1}, 6, 1},
                                         {"5,7,7,64", "1,-1,2", {1, 1, 1, 5}, 7, 5},
                                         {"7,64", "-1", {1, 7, 1, 1}, 1, 1},
                                         {"1,1,7,64", "1,2", {64, 1, 1, 1}, 2, 1},
                                         // An axis of one element
                                         {"2,1,7,64", "1", {64, 7, 1, 2}, 4, 1},
                                         {"2,2,2,2", "0,1,2,3", {1, 1, 1, 1}, 15, 1}}) {
    const auto command =
        PlanVpuCommand<MeanLayer>("u8a[" + c.extents + "] i32{" + c.axes + "} -> u8a[1]");
    EXPECT_EQ(command.failure, "") << c.extents;
    const auto params = command.Get<MeanParams>();
    EXPECT_EQ(params.output, c.output) << c.extents;
    EXPECT_EQ(params.config, c.config) << c.extents;
    EXPECT_EQ(params.accSize, c.accumulators) << c.extents;
    EXPECT_EQ(params.qFlag, 0);
    EXPECT_EQ(params.multiplierOut, 1);
  }
  EXPECT_EQ(PlanVpuCommand<MeanLayer>("u8a[4,4] i32{2} -> u8a[4]").failure,
            "Mean: Axis cannot be null.");
  EXPECT_EQ(PlanVpuCommand<MeanLayer>("u8a[4,4] i32[1] -> u8a[4]").failure,
            "Mean: Axis cannot be null.");
}

// The bank has 1024 bytes for tiles, 64 for sums, and 192 that are kept free.
TEST(VpuReductionsTest, MeanTilesFitTheMemory) {
  struct Case {
    std::string axes;
    Dims4 tile, outTile;
  };
  const LocalMemory memory(1024 + 192 + 64, 4096, true);
  for (const Case& c : std::vector<Case>{
           {"3", {16, 15, 4, 1}, {1, 15, 4, 1}},     // a row and its means take 255 bytes
           {"1", {16, 7, 8, 1}, {16, 7, 1, 1}},      // a column and its means take 144
           {"1,2", {8, 15, 8, 1}, {8, 1, 1, 1}},     // whole planes
           {"1,2,3", {16, 15, 2, 2}, {1, 1, 1, 2}},  // parts of the sums
           {"0,1,2,3", {16, 15, 4, 1}, {1, 1, 1, 1}}}) {
    const auto command =
        PlanVpuCommand<MeanLayer>("u8a[2,8,15,16] i32{" + c.axes + "} -> u8a[1]", {}, memory);
    EXPECT_EQ(command.failure, "") << c.axes;
    const auto params = command.Get<MeanParams>();
    EXPECT_EQ(params.inTile, c.tile) << c.axes;
    EXPECT_EQ(params.outTile, c.outTile) << c.axes;
  }
  EXPECT_EQ(PlanVpuCommand<MeanLayer>("u8a[1,40,40,1] i32{1,2} -> u8a[1]", {}, memory).failure,
            "Mean: TileSetup fails.");
}

TEST(VpuReductionsTest, ArgMaxTilesKeepTheAxisWhole) {
  const auto plan = [](uint32_t axis, const LocalMemory& memory) {
    const std::function<void(ArgMaxLayer&)> set = [=](ArgMaxLayer& layer) { layer.axis = axis; };
    const auto command = PlanVpuCommand<ArgMaxLayer>("u8a[1,4,4,10] -> i32[1]", set, memory);
    EXPECT_EQ(command.failure, "");
    return command.Get<ArgParams>();
  };
  const auto whole = plan(3, test::kVpuMemory);
  EXPECT_EQ(whole.config, 0);
  EXPECT_EQ(whole.type, 1);
  EXPECT_EQ(whole.output, (Dims4{1, 4, 4, 1}));
  EXPECT_EQ(whole.memTileSize, 192u);
  const LocalMemory memory(128 + 128, 4096, true);
  EXPECT_EQ(plan(3, memory).tile, (Dims4{10, 4, 4, 1}));
  // Each of the four pixels in a row takes 14 bytes: ten elements, and a result of 4 bytes. So only
  // one row fits into this bank.
  const LocalMemory small(191, 4096, true);
  EXPECT_EQ(plan(3, small).tile, (Dims4{10, 4, 1, 1}));
  EXPECT_EQ(PlanVpuCommand<ArgMinLayer>("f32[4] -> i32[1]").failure,
            "ArgMinMax: Unsupported data type.");
}

TEST(VpuReductionsTest, ReduceMaxRecordsHaveAxes) {
  struct Case {
    std::string extents, axes;
    AxisFlags flags;
    uint32_t config, translation;
  };
  for (const Case& c : std::vector<Case>{{"2,4,4,8", "0,-1", {1, 0, 0, 1}, 5, 2},
                                         {"2,4,4,8", "1,2", {0, 1, 1, 0}, 6, 3},
                                         {"2,4,4,8", "0,1", {0, 0, 1, 1}, 6, 1},
                                         // An axis of one element counts when there is no other.
                                         {"1,4,4,1", "3", {1, 0, 0, 0}, 1, 3},
                                         {"1,4,4,8", "0,1,2", {0, 1, 1, 0}, 6, 3}}) {
    const auto command =
        PlanVpuCommand<ReduceMaxLayer>("u8a[" + c.extents + "] i32{" + c.axes + "} -> u8a[1]");
    SCOPED_TRACE(c.extents + " " + c.axes);
    EXPECT_EQ(command.failure, "");
    const auto params = command.Get<ReduceParams>();
    const AxisFlags axis = params.axis;
    EXPECT_EQ(std::memcmp(&axis, &c.flags, sizeof axis), 0);
    EXPECT_EQ(params.type, 2);
    EXPECT_EQ(params.config, c.config);
    EXPECT_EQ(params.translationAxis, c.translation);
    EXPECT_EQ(params.combinedTile, 1);
  }
  EXPECT_EQ(PlanVpuCommand<ReduceMinLayer>("u8a[2,4,4,8] i32{0,1,2} -> u8a[8]").failure,
            "Reduce: TileSetup fails.");
}

TEST(VpuReductionsTest, ReduceMaxTilesFitTheMemory) {
  // Each of the two buffers has room for 512 elements.
  const auto params = PlanVpuCommand<ReduceMaxLayer>("u8a[2,16,16,8] i32{2} -> u8a[2,16,8]", {},
                                                     LocalMemory(1024 + 128, 4096, true))
                          .Get<ReduceParams>();
  EXPECT_EQ(params.combinedTile, 0);
  EXPECT_EQ(params.tile, (Dims4{8, 16, 4, 1}));
  EXPECT_EQ(params.outTile, (Dims4{8, 1, 4, 1}));
  EXPECT_EQ(params.memSize, 512u + 64);
}

TEST(VpuReductionsTest, TopKTilesKeepTheLastAxisWhole) {
  const auto plan = [](int32_t count) {
    return PlanVpuCommand<TopKLayer>(
        fmt::format("u8a[1,8400,10] i32[]{{{0}}} -> u8a[1,8400,{0}] "
                    "i32[1,8400,{0}]",
                    count));
  };
  EXPECT_EQ(plan(5).failure,
            "TopK TileSetup outTileSize is over smallBankSize. TopK: TileSetup fails.");
  const auto params = plan(1).Get<TopKParams>();
  EXPECT_EQ(params.tile, (Dims3{10, 8400, 1}));
  EXPECT_EQ(params.numLargestVal, 1);
  EXPECT_EQ(params.doubleBuf, 0);
  EXPECT_EQ(params.TotTiles, 1u);
  EXPECT_EQ(plan(1).record.opVersion, 0x102);
  // A tile has as many lines as the larger bank has room for.
  const auto cut =
      PlanVpuCommand<TopKLayer>("u8a[1,8400,20] i32[]{1} -> u8a[1,8400,1] i32[1,8400,1]");
  EXPECT_EQ(cut.Get<TopKParams>().tile, (Dims3{20, 5222, 1}));
}

}  // namespace
}  // namespace quiren::vpu
