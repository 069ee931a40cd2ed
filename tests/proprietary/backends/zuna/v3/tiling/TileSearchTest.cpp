#include <gtest/gtest.h>

#include <functional>

#include "proprietary/backends/zuna/v3/tiling/StepTiles.h"
#include "proprietary/backends/zuna/v3/tiling/TileSearch.h"
#include "tests/support/ZunaFlows.h"

namespace quiren::zuna::V3_0 {
namespace {

using qir::DataType;

// Searches for tiles of one or several layers on an input of 56 x 56 pixels with 64 channels, and
// compares the whole result with `text`, which has a line for each layer. For example:
//
//   1x2x1 of 56x28x64, input 1024-1535 1536-2047, filter 256-399 400-543, banks 0-15
//
// This layer is cut into 1 x 2 x 1 tiles (width x height x channels), and the first tile has
// 56 x 28 x 64 elements. In the convolution buffer, the tiles of the input take turns in two
// places, rows 1024 to 1535 and rows 1536 to 2047, and so do those of the filter. A single range
// would mean that all tiles use the same place.
//
// `banks` has the banks of the share buffer for each tensor that the layer's engines write there:
// first for the inputs that they load, then for the result. It is "none" for a result that the next
// engine takes directly.
TEST(DoTile, FindsTilesAndPlaces) {
  const struct {
    const char* name;
    std::function<void(Flows&)> add;
    const char* text;
  } cases[] = {
      {"convolution",
       [](Flows& f) { f.Convolve(/*kernel=*/3, /*stride=*/1, /*padding=*/2, /*outputs=*/64); },
       "1x2x1 of 56x28x64, input 1024-1535 1536-2047, filter 256-399 400-543, banks 0-15\n"},
      {"ReLU", [](Flows& f) { f.Activate(); }, "1x1x1 of 56x56x64, banks 0-1 2-15\n"},
      {"sum of two", [](Flows& f) { f.Add(); }, "1x1x1 of 56x56x64, banks 2-3 0-1 4-15\n"},
      {"pool", [](Flows& f) { f.Pool(/*kernel=*/3, /*stride=*/2, /*padding=*/2); },
       "1x1x1 of 28x28x64, banks 0-3 4-15\n"},
      {"convolution and ReLU",
       [](Flows& f) {
         f.Convolve(/*kernel=*/3, /*stride=*/1, /*padding=*/2, /*outputs=*/64);
         f.Activate();
       },
       "1x1x1 of 56x56x64, input 1024-2047, filter 256-399 400-543, banks none\n"
       "1x1x1 of 56x56x64, banks 0-15\n"},
      {"convolution, sum, pool",
       [](Flows& f) {
         f.Convolve(/*kernel=*/3, /*stride=*/1, /*padding=*/2, /*outputs=*/64);
         f.Add();
         f.Pool(/*kernel=*/2, /*stride=*/2, /*padding=*/0);
       },
       "1x1x1 of 56x56x64, input 1024-2047, filter 256-399 400-543, banks none\n"
       "1x1x1 of 56x56x64, banks 4-7 8-15\n"
       "1x1x1 of 28x28x64, banks 0-3\n"},
      // Both activations write to the banks 8 to 15, which have 32 KB. They only need 24 KB, but
      // the resize can only read from a place of 4, 8, 16 or 32 KB.
      {"convolution between activations, resize",
       [](Flows& f) {
         f.Activate();
         f.Convolve(/*kernel=*/3, /*stride=*/2, /*padding=*/2, /*outputs=*/8);
         f.Activate();
         f.Resize(/*factor=*/2);
       },
       "1x1x1 of 56x56x64, banks 0-1 8-15\n"
       "1x1x1 of 28x28x8, input 1024-2047, filter 768-803 804-839, banks none\n"
       "1x1x1 of 28x28x8, banks 8-15\n"
       "1x1x1 of 56x56x8, banks 2-7\n"},
  };
  for (const auto& c : cases) {
    TileContext context;
    Flows flows(context, {56, 56, 64}, DataType::Int8Symmetric);
    c.add(flows);
    context.SetLinksInFlow(true);
    ASSERT_TRUE(DoTile(context)) << c.name;
    EXPECT_EQ(DescribeTiles(context), c.text) << c.name;
  }
}

// If the convolution buffer has two places for the tiles of the filter, or of the input, the next
// tile can be loaded while the current one is read. With tiles of this size, there is only room for
// two places for one of them. The filter gets them.
TEST(DoTile, PrefersRoomForTwoFiltersToRoomForTwoInputs) {
  TileContext context;
  Flows flows(context, {14, 14, 512}, DataType::Int8Symmetric);
  flows.Convolve(/*kernel=*/3, /*stride=*/1, /*padding=*/2, /*outputs=*/512);
  ASSERT_TRUE(DoTile(context));
  EXPECT_EQ(DescribeTiles(context),
            "1x3x11 of 14x5x48, input 0-255, filter 256-1119 1120-1983, banks 0-15\n");
}

// This convolution reads a tensor from channel 1 on. Normally, channel 0 would be loaded as well,
// and the filter would need weights for it. But the compressed filter of a single layer must take
// less than 256 KB, that is, fewer than 1,024 rows of the convolution buffer. This filter takes
// 1,023 rows without channel 0, and 1,026 rows with it.
TEST(DoTile, DropsLeadingChannelsIfTheCompressedFilterIsTooLargeWithThem) {
  TileContext context;
  Flows flows(context, {6, 6, 1616}, DataType::Int8Symmetric);
  flows.Convolve(/*kernel=*/3, /*stride=*/1, /*padding=*/0, /*outputs=*/16);
  TileCtx& step = context.steps.back();
  step.hasCompressedFilter = true;
  step.parts[0].leading = 1;  // the number of channels before the first one that is read
  ASSERT_TRUE(DoTile(context));
  EXPECT_TRUE(context.cb.dropsLeadingChannels);
}

// The result has 128,000 x 128,000 pixels. Trying all tile sizes for such an image would take
// minutes, so the search must skip sizes that are too large.
TEST(DoTile, LeavesOutSizesThatAreTooLarge) {
  TileContext context;
  Flows flows(context, {16000, 16000, 16}, DataType::Int8Symmetric);
  flows.Resize(/*factor=*/8);
  EXPECT_TRUE(DoTile(context));
}

// The tiles of a depthwise convolution always have all channels. Its result goes through the share
// buffer in blocks of 4 x 8 pixels with 16 channels, and there must be room for the blocks of all
// channels. They can take up to 56 KB: 1,792 channels are 112 blocks of 512 bytes. With 16-bit
// data, blocks are twice as large, so only half as many channels fit.
TEST(MinimalTileSearch, KnowsTheWidestDepthwiseConvolution) {
  for (const auto& [type, widest] :
       {std::pair(DataType::Int8Symmetric, 1792u), {DataType::Float16, 896u}}) {
    for (const uint32_t channels : {widest, widest + 16}) {
      TileContext context;
      Flows flows(context, {7, 7, channels}, type);
      flows.Convolve(/*kernel=*/3, /*stride=*/1, /*padding=*/2, /*outputs=*/channels,
                     TileComputationKind::Depthwise);
      EXPECT_EQ(MinimalTileSearch(context, /*firstFit=*/true), channels == widest) << channels;
    }
  }
}

// A transpose exchanges the 64 columns and the 49 channels of its input. The channels are loaded in
// lines of 16 bytes, which are 8 channels in half precision. With tiles of 16, 17 and 16 channels,
// the third one would begin inside of a line.
TEST(MakeTileCfg, TilesOfATransposeBeginWithWholeLines) {
  const TileCtx transpose = {.kind = TileComputationKind::Transpose,
                             .output = {.w = 49, .h = 1, .c = 64},
                             .elementSize = 2,
                             .input = {.w = 64, .h = 1, .c = 49}};
  const TilingFlags flags = {.w = true, .h = true, .c = true};
  const auto cfg = MakeTileCfg(transpose, {.w = 16, .h = 1, .c = 64}, flags, /*history=*/{});
  ASSERT_TRUE(cfg);
  EXPECT_EQ(cfg->input.next.c, 16);
}

// The history of a layer is how many columns and rows of its input are kept for the next tile,
// which needs them again. The first convolution reads its input from memory, so it keeps none. The
// second one has windows of 5 x 5 pixels. With a stride of 1, neighbouring windows share 4 columns
// or rows.
TEST(GetHistories, ASecondConvolutionKeepsWhatItsWindowsShare) {
  TileContext context({.keepsHistory = true});
  Flows flows(context, {56, 56, 16}, DataType::Int8Symmetric);
  flows.Convolve(/*kernel=*/3, /*stride=*/1, /*padding=*/2, /*outputs=*/16);
  flows.Convolve(/*kernel=*/5, /*stride=*/1, /*padding=*/4, /*outputs=*/16);
  const auto histories = GetHistories(context);
  EXPECT_EQ(histories[0], RBHistoryType());
  EXPECT_EQ(histories[1], (RBHistoryType{.w = 4, .h = 4}));
}

}  // namespace
}  // namespace quiren::zuna::V3_0
