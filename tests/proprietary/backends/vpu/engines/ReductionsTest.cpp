#include <gmock/gmock.h>

#include "tests/support/VpuCommands.h"

namespace quiren::vpu {
namespace {

using namespace qir;
using test::PlanVpuCommand;

// The bits by which the record of a command names the axes that it reduces. Dims4 has the extents
// in the same order: channels, columns, rows, batch.
enum AxisBits : uint32_t { kChannels = 1, kColumns = 2, kRows = 4, kBatch = 8 };

TEST(VpuReductionsTest, MeanRecordsHaveAxesAndExtents) {
  struct Case {
    std::string extents, axes;  // of the layer; its last axis is the channels
    Dims4 output;
    // The axes that the DSP reduces. Those with one element are left out.
    uint32_t config;
    // The number of sums. If three or four axes are reduced, there is one for each mean, else 1.
    uint32_t accumulators;
  };
  for (const Case& c : std::vector<Case>{
           {"1,7,7,64", "1,2", {64, 1, 1, 1}, kRows | kColumns, 1},
           {"5,7,7,64", "1,-1,2", {1, 1, 1, 5}, kRows | kColumns | kChannels, 5},
           {"7,64", "-1", {1, 7, 1, 1}, kChannels, 1},
           {"1,1,7,64", "1,2", {64, 1, 1, 1}, kColumns, 1},
           // The DSP needs an axis, even if it has only one element.
           {"2,1,7,64", "1", {64, 7, 1, 2}, kRows, 1},
           {"2,2,2,2", "0,1,2,3", {1, 1, 1, 1}, kBatch | kRows | kColumns | kChannels, 1}}) {
    const auto command =
        PlanVpuCommand<MeanLayer>("u8a[" + c.extents + "] i32{" + c.axes + "} -> u8a[1]");
    EXPECT_EQ(command.failure, "") << c.extents;
    const auto params = command.Get<MeanParams>();
    EXPECT_EQ(params.output, c.output) << c.extents;
    EXPECT_EQ(params.config, c.config) << c.extents;
    EXPECT_EQ(params.accSize, c.accumulators) << c.extents;
    EXPECT_EQ(params.qFlag, 0);  // the result has the scale of the operand: nothing to convert
    EXPECT_EQ(params.multiplierOut, 1);
  }

  // There is no axis 2, and then the axes aren't constant.
  EXPECT_EQ(PlanVpuCommand<MeanLayer>("u8a[4,4] i32{2} -> u8a[4]").failure,
            "Mean: Axis cannot be null.");
  EXPECT_EQ(PlanVpuCommand<MeanLayer>("u8a[4,4] i32[1] -> u8a[4]").failure,
            "Mean: Axis cannot be null.");
}

// Cuts an operand with 2 images, 8 rows, 15 columns and 16 channels. It has 3840 bytes, but the
// smaller bank has only 1024 bytes for a tile: 64 more are for sums, and 192 are kept free.
TEST(VpuReductionsTest, MeanTilesFitTheMemory) {
  struct Case {
    std::string axes;     // 0 is the batch, 3 the channels
    Dims4 tile, outTile;  // channels, columns, rows, batch
  };
  const LocalMemory memory(1024 + 192 + 64, 4096, /*isContiguous=*/true);
  for (const Case& c : std::vector<Case>{
           // One or two reduced axes stay whole, because each mean is computed from a single tile.
           // A row and its means take 16 * 15 + 15 = 255 bytes, so four rows fit.
           {"3", {16, 15, 4, 1}, {1, 15, 4, 1}},
           // A column and its means take 16 * 8 + 16 = 144 bytes, so seven columns fit.
           {"1", {16, 7, 8, 1}, {16, 7, 1, 1}},
           // A channel takes 8 * 15 = 120 bytes, so eight channels fit.
           {"1,2", {8, 15, 8, 1}, {8, 1, 1, 1}},

           // Three or four reduced axes can be cut, because the DSP adds up several tiles.
           // A row of both images takes 2 * 15 * 16 = 480 bytes, so two rows fit.
           {"1,2,3", {16, 15, 2, 2}, {1, 1, 1, 2}},
           // A row of one image takes 240 bytes, so four rows fit.
           {"0,1,2,3", {16, 15, 4, 1}, {1, 1, 1, 1}}}) {
    const auto command =
        PlanVpuCommand<MeanLayer>("u8a[2,8,15,16] i32{" + c.axes + "} -> u8a[1]", {}, memory);
    EXPECT_EQ(command.failure, "") << c.axes;
    const auto params = command.Get<MeanParams>();
    EXPECT_EQ(params.inTile, c.tile) << c.axes;
    EXPECT_EQ(params.outTile, c.outTile) << c.axes;
  }

  // Both axes must stay whole, but these 1600 bytes don't fit.
  EXPECT_EQ(PlanVpuCommand<MeanLayer>("u8a[1,40,40,1] i32{1,2} -> u8a[1]", {}, memory).failure,
            "Mean: TileSetup fails.");
}

// An ArgMaxLayer finds the position of the largest element along an axis, here along ten channels.
TEST(VpuReductionsTest, ArgMaxTilesKeepTheAxisWhole) {
  const auto plan = [](uint32_t axis, const LocalMemory& memory) {
    const std::function<void(ArgMaxLayer&)> set = [=](ArgMaxLayer& layer) { layer.axis = axis; };
    const auto command = PlanVpuCommand<ArgMaxLayer>("u8a[1,4,4,10] -> i32[1]", set, memory);
    EXPECT_EQ(command.failure, "");
    return command.Get<ArgParams>();
  };
  constexpr uint32_t kChannelAxis = 3;
  const auto whole = plan(kChannelAxis, test::kVpuMemory);
  EXPECT_EQ(whole.config, 0);  // the axis, counted from the innermost one
  EXPECT_EQ(whole.type, 1);    // a maximum, not a minimum
  EXPECT_EQ(whole.output, (Dims4{1, 4, 4, 1}));
  EXPECT_EQ(whole.memTileSize, 192u);  // 4 * 4 * 10 bytes, rounded up to a multiple of 64

  // These 192 bytes also fit into a bank of 256 bytes.
  const LocalMemory memory(128 + 128, 4096, /*isContiguous=*/true);
  EXPECT_EQ(plan(kChannelAxis, memory).tile, (Dims4{10, 4, 4, 1}));

  // They don't fit into 191 bytes, so the operand is cut, and 128 bytes are kept free. A row and
  // its results take 4 * (10 + 4) bytes, so only one row fits into the other 63 bytes.
  const LocalMemory small(191, 4096, /*isContiguous=*/true);
  EXPECT_EQ(plan(kChannelAxis, small).tile, (Dims4{10, 4, 1, 1}));

  EXPECT_EQ(PlanVpuCommand<ArgMinLayer>("f32[4] -> i32[1]").failure,
            "ArgMinMax: Unsupported data type.");
}

TEST(VpuReductionsTest, ReduceMaxRecordsHaveAxes) {
  struct Case {
    std::string extents, axes;
    AxisFlags flags;  // 1 for each reduced axis: channels, columns, rows, batch
    // The reduced axes as AxisBits. If the batch is among them, kRows stands for the batch, and
    // kColumns for columns, rows or both.
    uint32_t config;
    uint32_t translation;  // the axis from tile to tile: 1 is the columns, 2 the rows, 3 the batch
  };
  for (const Case& c : std::vector<Case>{{"2,4,4,8", "0,-1", {1, 0, 0, 1}, kRows | kChannels, 2},
                                         {"2,4,4,8", "1,2", {0, 1, 1, 0}, kRows | kColumns, 3},
                                         {"2,4,4,8", "0,1", {0, 0, 1, 1}, kRows | kColumns, 1},
                                         // An axis of one element counts when there is no other.
                                         {"1,4,4,1", "3", {1, 0, 0, 0}, kChannels, 3},
                                         {"1,4,4,8", "0,1,2", {0, 1, 1, 0}, kRows | kColumns, 3}}) {
    const auto command =
        PlanVpuCommand<ReduceMaxLayer>("u8a[" + c.extents + "] i32{" + c.axes + "} -> u8a[1]");
    SCOPED_TRACE(c.extents + " " + c.axes);
    EXPECT_EQ(command.failure, "");
    const auto params = command.Get<ReduceParams>();
    const AxisFlags axis = params.axis;
    EXPECT_EQ(std::memcmp(&axis, &c.flags, sizeof axis), 0);
    EXPECT_EQ(params.type, 2);  // a maximum
    EXPECT_EQ(params.config, c.config);
    EXPECT_EQ(params.translationAxis, c.translation);
    EXPECT_EQ(params.combinedTile, 1);  // the whole operand is one tile
  }

  // The DSP can't reduce batch, rows and columns together.
  EXPECT_EQ(PlanVpuCommand<ReduceMinLayer>("u8a[2,4,4,8] i32{0,1,2} -> u8a[8]").failure,
            "Reduce: TileSetup fails.");
}

TEST(VpuReductionsTest, ReduceMaxTilesFitTheMemory) {
  // Finds the maximum along the columns. A tile can take half of the bank, without the 128 bytes
  // that are kept free: 512 bytes. A row takes 16 * 8 bytes, so a tile has four rows.
  const LocalMemory memory(1024 + 128, 4096, /*isContiguous=*/true);
  const auto params =
      PlanVpuCommand<ReduceMaxLayer>("u8a[2,16,16,8] i32{2} -> u8a[2,16,8]", {}, memory)
          .Get<ReduceParams>();
  EXPECT_EQ(params.combinedTile, 0);  // the operand is cut
  EXPECT_EQ(params.tile, (Dims4{8, 16, 4, 1}));
  EXPECT_EQ(params.outTile, (Dims4{8, 1, 4, 1}));
  EXPECT_EQ(params.memSize, 512u + 64);  // the tile, and its result of 32 bytes, rounded up to 64
}

// A TopKLayer finds the `count` largest of the channels, for each of 8400 pixels in a row. Its
// results are these elements, and their positions with 4 bytes each.
TEST(VpuReductionsTest, TopKTilesKeepTheLastAxisWhole) {
  const auto plan = [](int32_t count) {
    return PlanVpuCommand<TopKLayer>(
        fmt::format("u8a[1,8400,10] i32[]{{{0}}} -> u8a[1,8400,{0}] "
                    "i32[1,8400,{0}]",
                    count));
  };

  // The larger bank has room for the whole row, so this is one tile. But its results, which take
  // 8400 * 5 * (1 + 4) bytes, don't fit into the smaller bank.
  EXPECT_EQ(plan(5).failure,
            "TopK TileSetup outTileSize is over smallBankSize. TopK: TileSetup fails.");

  // With one result for each pixel, they fit.
  const auto params = plan(1).Get<TopKParams>();
  EXPECT_EQ(params.tile, (Dims3{10, 8400, 1}));
  EXPECT_EQ(params.numLargestVal, 1);
  EXPECT_EQ(params.doubleBuf, 0);
  EXPECT_EQ(params.TotTiles, 1u);
  EXPECT_EQ(plan(1).record.opVersion, 0x102);

  // With 20 channels, the row is cut. The larger bank has 104448 bytes, and 104448 / 20 = 5222.4.
  const auto cut =
      PlanVpuCommand<TopKLayer>("u8a[1,8400,20] i32[]{1} -> u8a[1,8400,1] i32[1,8400,1]");
  EXPECT_EQ(cut.Get<TopKParams>().tile, (Dims3{20, 5222, 1}));
}

}  // namespace
}  // namespace quiren::vpu
