#include <gtest/gtest.h>

#include <functional>

#include "proprietary/backends/zuna/v3/tiling/StepTiles.h"
#include "proprietary/backends/zuna/v3/tiling/TileSearch.h"
#include "tests/support/ZunaFlows.h"

namespace quiren::zuna::V3_0 {
namespace {

using qir::DataType;

// The text has a line for each layer: the number and size of its tiles, and the places of its data
// in the convolution buffer and in the banks of the share buffer.
TEST(DoTile, FindsTilesAndPlaces) {
  const struct {
    const char* name;
    std::function<void(Flows&)> add;
    const char* text;
  } cases[] = {
      {"convolution", [](Flows& f) { f.Convolve(3, 1, 2, 64); },
       "1x2x1 of 56x28x64, input 1024-1535 1536-2047, filter 256-399 400-543, banks 0-15\n"},
      {"ReLU", [](Flows& f) { f.Activate(); }, "1x1x1 of 56x56x64, banks 0-1 2-15\n"},
      {"sum of two", [](Flows& f) { f.Add(); }, "1x1x1 of 56x56x64, banks 2-3 0-1 4-15\n"},
      {"pool", [](Flows& f) { f.Pool(3, 2, 2); }, "1x1x1 of 28x28x64, banks 0-3 4-15\n"},
      {"convolution and ReLU",
       [](Flows& f) {
         f.Convolve(3, 1, 2, 64);
         f.Activate();
       },
       "1x1x1 of 56x56x64, input 1024-2047, filter 256-399 400-543, banks none\n"
       "1x1x1 of 56x56x64, banks 0-15\n"},
      {"convolution, sum, pool",
       [](Flows& f) {
         f.Convolve(3, 1, 2, 64);
         f.Add();
         f.Pool(2, 2, 0);
       },
       "1x1x1 of 56x56x64, input 1024-2047, filter 256-399 400-543, banks none\n"
       "1x1x1 of 56x56x64, banks 4-7 8-15\n"
       "1x1x1 of 28x28x64, banks 0-3\n"},
      // Both activations write to the same 32 KB. For them 24 KB would do, which no resize can
      // read.
      {"convolution between activations, resize",
       [](Flows& f) {
         f.Activate();
         f.Convolve(3, 2, 2, 8);
         f.Activate();
         f.Resize(2);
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

// There isn't room for two parts of the filter and two of the input, to load one while the other is
// read.
TEST(DoTile, PrefersRoomForTwoFiltersToRoomForTwoInputs) {
  TileContext context;
  Flows flows(context, {14, 14, 512}, DataType::Int8Symmetric);
  flows.Convolve(3, 1, 2, 512);
  ASSERT_TRUE(DoTile(context));
  EXPECT_EQ(DescribeTiles(context),
            "1x3x11 of 14x5x48, input 0-255, filter 256-1119 1120-1983, banks 0-15\n");
}

// The slice that this convolution reads begins with channel 1. If channel 0 were loaded, too, the
// compressed filter would need weights for it, and would be too large for its place.
TEST(DoTile, DropsLeadingChannelsIfTheCompressedFilterIsTooLargeWithThem) {
  TileContext context;
  Flows flows(context, {6, 6, 1616}, DataType::Int8Symmetric);
  flows.Convolve(3, 1, 0, 16);
  TileCtx& step = context.steps.back();
  step.hasCompressedFilter = true;
  step.parts[0].leading = 1;
  ASSERT_TRUE(DoTile(context));
  EXPECT_TRUE(context.cb.dropsLeadingChannels);
}

// Trying all sizes for such an image would take minutes.
TEST(DoTile, LeavesOutSizesThatAreTooLarge) {
  TileContext context;
  Flows flows(context, {16000, 16000, 16}, DataType::Int8Symmetric);
  flows.Resize(8);
  EXPECT_TRUE(DoTile(context));
}

// A tile takes whole lines of channels, so there can be too many.
TEST(MinimalTileSearch, KnowsTheWidestDepthwiseConvolution) {
  for (const auto& [type, widest] :
       {std::pair(DataType::Int8Symmetric, 1792u), {DataType::Float16, 896u}}) {
    for (const uint32_t channels : {widest, widest + 16}) {
      TileContext context;
      Flows flows(context, {7, 7, channels}, type);
      flows.Convolve(3, 1, 2, channels, TileComputationKind::Depthwise);
      EXPECT_EQ(MinimalTileSearch(context, /*firstFit=*/true), channels == widest) << channels;
    }
  }
}

TEST(GetHistories, ASecondConvolutionKeepsWhatItsWindowsShare) {
  TileContext context({.keepsHistory = true});
  Flows flows(context, {56, 56, 16}, DataType::Int8Symmetric);
  flows.Convolve(3, 1, 2, 16);
  flows.Convolve(5, 1, 4, 16);
  const auto histories = GetHistories(context);
  EXPECT_EQ(histories[0], RBHistoryType());
  EXPECT_EQ(histories[1], (RBHistoryType{4, 4}));
}

}  // namespace
}  // namespace quiren::zuna::V3_0
