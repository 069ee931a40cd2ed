#include <gtest/gtest.h>

#include "common/BankedPageAllocator.h"
#include "proprietary/backends/zuna/v1/ConvolutionBuffer.h"

namespace quiren::zuna {
namespace {

// Returns a 3 x 3 convolution from 64 to 64 channels of one byte each. It has a single tile of 58 x
// 58 pixels, and a single tile of weights.
CBCtx MakeConvolution() {
  return {.convClass = ConvClass::Conv2D,
          .activationWorkMode = kSingleTile,
          .weightWorkMode = kSingleTile,
          .filterWidth = 3,
          .filterHeight = 3,
          .tileWidth = 58,
          .tileHeight = 58,
          .tileChannels = 64,
          .weightInputs = 64,
          .weightOutputs = 64};
}

// The banks of the buffer begin with the pages 0, 16, 48, 64 and 96. The activations fill the last
// two banks. The weights get bank 0, since it is the first of the smallest banks that are left.
TEST(ConvolutionBuffer, PlacesActivationsAndWeightsInBanksOfTheirOwn) {
  CBCtx context = MakeConvolution();
  // The width of a tile is rounded up to a multiple of the block's width. So 58 pixels take the
  // room of 64, both with blocks of 8 pixels only, and with one block of 32 pixels among them.
  for (const CBCtx::BlockShape block : {CBCtx::BlockShape{8, 4, 16}, {32, 16, 1}}) {
    context.blocks[3] = block;
    const auto pages = AllocateCB(context);
    ASSERT_TRUE(pages);
    EXPECT_EQ(pages->totalActivationBytes, 64 * 64 * 64);  // width * height * channels
    EXPECT_EQ(pages->weightBytes[0], 3 * 3 * 64 * 64);     // 9 pages
    EXPECT_EQ(pages->activationPages[0], 64);
    EXPECT_EQ(pages->weightPages[0], 0);
    EXPECT_EQ(pages->weightEndPage, 9);
  }
}

// A tile of the input takes 8 pages here, and a tile of the filter 9. Depending on the work modes
// and the batch, there must also be room for the next tile, the next image or further tiles of the
// filter.
TEST(ConvolutionBuffer, KeepsRoomForWhatIsLoadedNext) {
  const struct {
    const char* name;
    uint8_t activationWorkMode, weightWorkMode;
    uint32_t batch;
    // The expected room for all activations and for all weights, in pages. `toNext...` is the
    // distance from the current to the next tile, or 0 if both begin with the same page.
    uint32_t activations, toNextActivations, weights, toNextWeights;
  } cases[] = {
      {.name = "tile and filter stay",
       .activationWorkMode = kSingleTile,
       .weightWorkMode = kSingleTile,
       .batch = 1,
       .activations = 8,
       .toNextActivations = 0,
       .weights = 9,
       .toNextWeights = 0},
      {.name = "tiles and filters take turns",
       .activationWorkMode = kTwoTiles,
       .weightWorkMode = kTwoTiles,
       .batch = 1,
       .activations = 2 * 8,
       .toNextActivations = 8,
       .weights = 2 * 9,
       .toNextWeights = 9},
      {.name = "two images take turns",
       .activationWorkMode = kSingleTile,
       .weightWorkMode = kSingleTile,
       .batch = 2,
       .activations = 2 * 8,
       .toNextActivations = 8,
       .weights = 9,
       .toNextWeights = 0},
      {.name = "the filters of all three tiles stay",
       .activationWorkMode = kSingleTile,
       .weightWorkMode = kReusedTiles,
       .batch = 1,
       .activations = 8,
       .toNextActivations = 0,
       .weights = 3 * 9,
       .toNextWeights = 0},
  };
  for (const auto& c : cases) {
    CBCtx context = MakeConvolution();
    context.tileHeight = 8;
    context.channelTiles = 3;
    context.activationWorkMode = c.activationWorkMode;
    context.weightWorkMode = c.weightWorkMode;
    context.batch = c.batch;
    const auto pages = AllocateCB(context);
    ASSERT_TRUE(pages) << c.name;
    EXPECT_EQ(pages->totalActivationBytes, c.activations * kCBPageSize) << c.name;
    EXPECT_EQ(pages->activationPages[1] - pages->activationPages[0], c.toNextActivations) << c.name;
    EXPECT_EQ(pages->totalWeightBytes, c.weights * kCBPageSize) << c.name;
    EXPECT_EQ(pages->weightPages[1] - pages->weightPages[0], c.toNextWeights) << c.name;
  }
}

// Two commands that run as a group share the buffer: the data of the second one lies behind that of
// the first.
TEST(ConvolutionBuffer, TwoCommandsLieSideBySide) {
  CBCtx first = MakeConvolution(), second = MakeConvolution();
  first.tileHeight = 8;    // takes 8 pages, as above
  second.tileHeight = 16;  // takes 16 pages
  second.weightOutputs = 16;
  first.activationWorkMode = first.weightWorkMode = kTwoTiles;
  auto pages = AllocateCB(first, second);
  ASSERT_TRUE(pages);
  EXPECT_EQ(pages->totalActivationBytes, (8 + 16) * kCBPageSize);
  EXPECT_EQ(pages->activationPages[1] - pages->activationPages[0], 8);
  EXPECT_EQ(pages->weightPages[1] - pages->weightPages[0], 9);  // the weights of the first command

  // If the first command isn't a convolution, the buffer has room for two tiles of the second one.
  first.convClass = ConvClass::Nop;
  pages = AllocateCB(first, second);
  ASSERT_TRUE(pages);
  EXPECT_EQ(pages->totalActivationBytes, 2 * 16 * kCBPageSize);
}

// The buffer is filled in rows of 256 bytes. How much a row holds depends on the kind of
// convolution.
TEST(ConvolutionBuffer, SizesDependOnTheKindOfConvolution) {
  const struct {
    const char* name;
    CBCtx context;
    uint64_t activations, weights;  // in bytes
  } cases[] = {
      // Activations: a row holds 8 pixels, with 32 bytes of channels each. A line of 17 pixels
      // counts as 32, a multiple of 8 * stride, and takes 4 rows. There are 9 lines, and the 32
      // channels have twice 32 bytes.
      // Weights: 3 * 3 taps with twice 32 bytes of channels are 18 groups of 32 bytes, for which 3
      // rows have room.
      {"depthwise with blocks of 8 x 1 pixels",
       {.convClass = ConvClass::Depthwise,
        .elementBytes = 2,
        .filterWidth = 3,
        .filterHeight = 3,
        .strideX = 2,
        .strideY = 2,
        .tileWidth = 17,
        .tileHeight = 9,
        .tileChannels = 32,
        .weightInputs = 32,
        .blocks = {{{8, 1, 16}}}},
       256 * 4 * 9 * 2,
       256 * 3},
      // Activations: each of the 8 lines has 8 pixels, and takes one row.
      // Weights: each tap has a group of 32 bytes for every 16 outputs. With 17 outputs, the 3 * 3
      // taps have 18 groups, which take 3 rows. Two channels share their rows, so 3 channels need
      // room for 2 pairs.
      {"depthwise with several outputs for each channel",
       {.convClass = ConvClass::DepthMultiplied,
        .filterWidth = 3,
        .filterHeight = 3,
        .depthMultiplier = 17,
        .tileWidth = 8,
        .tileHeight = 8,
        .tileChannels = 3,
        .weightInputs = 3},
       256 * 8,
       256 * 2 * 3},
      // Activations: 4 images share a row, so each has 64 bytes of it, and 65 channels take 2 rows.
      // Weights: a single page, the least that they need.
      {"fully connected",
       {.convClass = ConvClass::FullyConnected, .batch = 4, .tileChannels = 65},
       256 * 2,
       kCBPageSize},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(GetActivationCBSize(c.context), c.activations) << c.name;
    EXPECT_EQ(GetWeightCBSize(c.context), c.weights) << c.name;
  }
}

// The weights of a fully connected layer stream through all banks that the activations leave free.
TEST(ConvolutionBuffer, FullyConnectedWeightsTakeTheRestOfTheBuffer) {
  CBCtx context{.convClass = ConvClass::FullyConnected,
                .activationWorkMode = 2,
                .weightWorkMode = 2,
                .batch = 8,
                .tileChannels = 16896};
  const auto pages = AllocateCB(context);
  ASSERT_TRUE(pages);
  // 16,896 channels of 8 images take 33 pages, and so the first two banks, which end at page 48.
  // The weights get the other banks, up to the end of the buffer at page 128.
  EXPECT_EQ(pages->totalActivationBytes, 33 * kCBPageSize);
  EXPECT_EQ(pages->weightBytes[0], (128 - 48) * kCBPageSize);

  // These channels take 97 pages, and the last bank begins with page 96. So the weights get none.
  context.tileChannels = 49664;
  EXPECT_FALSE(AllocateCB(context));
}

// AllocateCB has a simple allocator of its own. It must find the same pages as BankedPageAllocator,
// in which the weights may not use a bank that holds activations.
TEST(ConvolutionBuffer, AgreesWithBankedPageAllocator) {
  CBCtx context = MakeConvolution();
  context.filterWidth = context.filterHeight = context.tileWidth = context.tileHeight = 1;
  context.weightOutputs = 16;
  constexpr uint32_t kBanks[] = {16, 32, 16, 32, 32};  // how many pages each bank has
  for (uint32_t activations = 0; activations <= 128; ++activations) {
    for (uint32_t weights = 0; weights <= 128; ++weights) {
      // So many channels take `activations` and `weights` pages.
      context.tileChannels = 64 * activations;
      context.weightInputs = 256 * weights;

      // Returns the first page of `count` new pages. Takes all banks that they touch out of use, so
      // that the weights can't share a bank with the activations.
      util::BankedPageAllocator pool(kCBPageSize, kBanks);
      const auto allocate = [&](uint32_t count) -> std::optional<uint32_t> {
        if (count == 0) return 0;
        const auto id = pool.Allocate(count * kCBPageSize);
        if (!id) return std::nullopt;
        const auto& spans = pool.allocations[*id];
        for (const auto& span : spans) pool.banks[pool.BankOfPage(span.begin)].usable = false;
        return spans.front().begin;
      };
      const auto firstActivation = allocate(activations);
      const auto firstWeight = allocate(weights);

      const auto pages = AllocateCB(context);
      ASSERT_EQ(pages.has_value(), firstActivation && firstWeight) << activations << " " << weights;
      if (!pages) continue;
      ASSERT_EQ(pages->activationPages[0], *firstActivation) << activations << " " << weights;
      ASSERT_EQ(pages->weightPages[0], *firstWeight) << activations << " " << weights;
    }
  }
}

}  // namespace
}  // namespace quiren::zuna
