#include <gtest/gtest.h>

#include "common/BankedPageAllocator.h"
#include "proprietary/backends/zuna/v1/ConvolutionBuffer.h"

namespace quiren::zuna {
namespace {

// A 3 x 3 convolution of 64 channels, whose tiles stay in the buffer.
CBCtx MakeConvolution() {
  return {.convClass = ConvClass::Conv2D,
          .activationWorkMode = 2,
          .weightWorkMode = 2,
          .filterWidth = 3,
          .filterHeight = 3,
          .tileWidth = 58,
          .tileHeight = 58,
          .tileChannels = 64,
          .weightInputs = 64,
          .weightOutputs = 64};
}

TEST(ConvolutionBuffer, PlacesActivationsAndWeightsInBanksOfTheirOwn) {
  CBCtx context = MakeConvolution();
  // One wider block among the eight needs no more room than the others do.
  for (const CBCtx::BlockShape block : {CBCtx::BlockShape{8, 4, 16}, {32, 16, 1}}) {
    context.blocks[3] = block;
    const auto pages = AllocateCB(context);
    ASSERT_TRUE(pages);
    EXPECT_EQ(pages->totalActivationBytes, 262144);
    EXPECT_EQ(pages->weightBytes[0], 36864);
    EXPECT_EQ(pages->activationPages[0], 64);
    EXPECT_EQ(pages->weightPages[0], 0);
    EXPECT_EQ(pages->weightEndPage, 9);
  }
}

// A tile of the input takes 8 pages here, its filter 9. Depending on the modes, the next tile, the
// next image or the next filter is loaded beside the current one.
TEST(ConvolutionBuffer, KeepsRoomForWhatIsLoadedNext) {
  const struct {
    const char* name;
    uint8_t activationWorkMode, weightWorkMode;
    uint32_t batch;
    // In pages: the room for all, and the distance from the first to the next one.
    uint32_t activations, nextActivations, weights, nextWeights;
  } cases[] = {
      {"tile and filter stay", 2, 2, 1, 8, 0, 9, 0},
      {"tiles and filters take turns", 1, 1, 1, 16, 8, 18, 9},
      {"two images take turns", 2, 2, 2, 16, 8, 9, 0},
      {"the filters of all three tiles stay", 2, 3, 1, 8, 0, 27, 0},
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
    EXPECT_EQ(pages->activationPages[1] - pages->activationPages[0], c.nextActivations) << c.name;
    EXPECT_EQ(pages->totalWeightBytes, c.weights * kCBPageSize) << c.name;
    EXPECT_EQ(pages->weightPages[1] - pages->weightPages[0], c.nextWeights) << c.name;
  }
}

TEST(ConvolutionBuffer, TwoCommandsLieSideBySide) {
  CBCtx first = MakeConvolution(), second = MakeConvolution();
  first.tileHeight = 8;
  second.tileHeight = 16;
  second.weightOutputs = 16;
  first.activationWorkMode = first.weightWorkMode = 1;
  auto pages = AllocateCB(first, second);
  ASSERT_TRUE(pages);
  EXPECT_EQ(pages->totalActivationBytes, (8 + 16) * kCBPageSize);
  EXPECT_EQ(pages->activationPages[1] - pages->activationPages[0], 8);
  EXPECT_EQ(pages->weightPages[1] - pages->weightPages[0], 9);
  // Without a convolution of its own, the first command has room for the second one's next tile.
  first.convClass = ConvClass::Nop;
  pages = AllocateCB(first, second);
  ASSERT_TRUE(pages);
  EXPECT_EQ(pages->totalActivationBytes, 2 * 16 * kCBPageSize);
}

// The buffer has rows of 256 bytes. Rows and columns of an image are packed in steps of the stride,
// channels in pairs.
TEST(ConvolutionBuffer, SizesDependOnTheKindOfConvolution) {
  const struct {
    const char* name;
    CBCtx context;
    uint64_t activations, weights;  // in bytes
  } cases[] = {
      {"wide depthwise blocks",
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
       256 * 2 * 2 * 9 * 2,
       256 * 3},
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
      {"fully connected",
       {.convClass = ConvClass::FullyConnected, .batch = 4, .tileChannels = 65},
       256 * 2,
       4096},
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
  EXPECT_EQ(pages->totalActivationBytes, 33 * 4096);
  EXPECT_EQ(pages->weightBytes[0], 327680);
  context.tileChannels = 49664;  // leaves no bank
  EXPECT_FALSE(AllocateCB(context));
}

// AllocateCB has a simple allocator of its own. It must find the same pages as BankedPageAllocator,
// in which the weights may not use a bank that holds activations.
TEST(ConvolutionBuffer, AgreesWithBankedPageAllocator) {
  CBCtx context = MakeConvolution();
  context.filterWidth = context.filterHeight = context.tileWidth = context.tileHeight = 1;
  context.weightOutputs = 16;
  constexpr uint32_t kBanks[] = {16, 32, 16, 32, 32};  // pages of each
  for (uint32_t activations = 0; activations <= 128; ++activations) {
    for (uint32_t weights = 0; weights <= 128; ++weights) {
      // So many channels take `activations` and `weights` pages.
      context.tileChannels = 64 * activations;
      context.weightInputs = 256 * weights;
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
