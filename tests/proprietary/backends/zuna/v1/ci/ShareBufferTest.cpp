#include <map>
#include <random>

#include "proprietary/backends/zuna/v1/ci/ShareBuffer.h"
#include "proprietary/backends/zuna/v1/tiling/BlockConfigs.h"
#include "proprietary/backends/zuna/v1/tiling/TileDerivation.h"
#include "proprietary/backends/zuna/v1/tiling/TileRules.h"
#include "tests/support/TileTest.h"

namespace quiren::zuna::V1_X::shrbuf {
namespace {

using compiler::TargetId;
using tile::Block;
using tile::CommandRole;
using tile::ShrBufConfig;
using tile::TileEncodeConfig;

constexpr Block kDeepBlock{Block::W8H4C16, 8, 4, 16};
constexpr Block kWideBlock{Block::W16H8C4, 16, 8, 4};

// Returns the banks of the share buffer that each engine of a command reads and writes, in this
// order:
//
//   next         the loader that fills the convolution buffer for the next command
//   convolution  writes its result
//   load         writes what it has read from memory
//   function     reads its operands; the banks of its result follow behind "->"
//   pool, swap   likewise for pools and resizes, and for transposes
//   store        reads the result of the command
//
// Then comes whether buffers are single or double, and whether the function works in place, where
// the convolution writes.
std::string ToText(const ShrBufConfig& config) {
  std::string text;
  const auto add = [&](std::string_view name, ShrBufConfig::Banks banks) {
    if (banks != ShrBufConfig::Banks{}) {
      text += fmt::format("{} {}-{} ", name, banks.first, banks.last);
    }
  };
  add("next", config.convolutionLoad);
  add("convolution", config.convolution);
  add("load", config.load);
  add("function", config.functionInput);
  add("->", config.functionResult);
  add("pool", config.poolInput);
  add("->", config.poolResult);
  add("swap", config.swapInput);
  add("->", config.swapResult);
  add("store", config.store);
  return text + (config.singleBuffered ? "single" : "double") + (config.inPlace ? " in place" : "");
}

class ShareBufferTest : public test::TileTest {
 protected:
  // Returns the configuration for tiles of this size.
  static TileEncodeConfig MakeConfig(TargetId::Kind target, const Info& info, const TileSize& size,
                                     const Block& block, CommandRole role = CommandRole::Single) {
    TileEncodeConfig config;
    EXPECT_TRUE(tile::TileDerivation(target, info).Derive(size, config));
    config.blocks.fill(block);
    config.walkerMode = ChooseWalkerMode(target, info, config, role);
    return config;
  }
  static TileSize GetSize(const tile::TensorInfo& tensor) { return {tensor.w, tensor.h, tensor.c}; }

  // Returns which banks the layer's engines use if a single tile holds all of its output, or
  // "too large" if there isn't enough room. See ToText above for how to read the banks.
  std::string Plan(const qir::Layer& layer, const Block& block = kDeepBlock,
                   TargetId::Kind target = TargetId::ZUNA_2_0) {
    const Info info = Describe(layer);
    const auto plan =
        PlanSingle(target, info, MakeConfig(target, info, GetSize(info.output), block));
    return plan ? ToText(*plan) : "too large";
  }

  // Returns the text of a convolution with a 1 x 1 filter, from `channels` to as many.
  static std::string ConvolutionText(const std::string& type, uint32_t channels) {
    return fmt::format("{0}[1,8,8,{1}] {0}[{1},1,1,{1}] _ -> {0}[1,8,8,{1}]", type, channels);
  }
  // Gives the layer this stride and, if it can have one, no dilation.
  template <typename T>
  T& SetStride(T& layer, uint32_t stride = 1) {
    layer.stride = {stride, stride};
    if constexpr (requires { layer.dilationRate; }) layer.dilationRate = {1, 1};
    return layer;
  }
  qir::CompositeLayer& MakeComposite() { return Make<qir::CompositeLayer>("->"); }
};

// The share buffer has 16 banks of 4 KB. Each buffer between two engines gets as many banks as it
// needs, and the smallest buffer comes first. The result of the command comes last, and gets all
// banks that are left: up to bank 15.
TEST_F(ShareBufferTest, TheSmallestBuffersComeFirstAndTheResultTakesTheRest) {
  // The loader writes a block of 8 x 4 pixels with 16 channels into 2 KB. 64 channels are 4 blocks,
  // which take 2 banks.
  EXPECT_EQ(Plan(Make<qir::ReLULayer>("f16[1,4,8,64] -> f16[1,4,8,64]")),
            "load 0-1 function 0-1 -> 2-15 store 2-15 single");
  // 128 columns are 8 blocks of 16 columns.
  EXPECT_EQ(Plan(Make<qir::ReLULayer>("f16[1,4,128,4] -> f16[1,4,128,4]"), kWideBlock),
            "load 0-3 function 0-3 -> 4-15 store 4-15 single");
  // Two operands take twice as much room as the one of the first case.
  EXPECT_EQ(Plan(Make<qir::ElementWiseAddLayer>("f16[1,4,8,64] f16[1,4,8,64] -> f16[1,4,8,64]")),
            "load 0-3 function 0-3 -> 4-15 store 4-15 single");
  EXPECT_EQ(Plan(Make<qir::TransposeLayer>("f16[1,4,16,64] i32{0,1,3,2} -> f16[1,4,64,16]")),
            "load 0-1 swap 0-1 -> 2-15 store 2-15 single");
  EXPECT_EQ(Plan(Make<qir::ResizeLayer>("f16[1,8,8,64] -> f16[1,16,16,64]")),
            "load 0-3 pool 0-3 -> 4-15 store 4-15 single");
  // 512 channels are 32 blocks of 2 KB, which leave no room for the result.
  EXPECT_EQ(Plan(Make<qir::ReLULayer>("f16[1,4,8,512] -> f16[1,4,8,512]")), "too large");
}

TEST_F(ShareBufferTest, ConvolutionsCanBeDoubleBufferedAndActivationsOverwriteTheirResult) {
  // "double" means that the convolution can write a result while the next engine still reads the
  // previous one. On ZUNA 2.0, half precision is single-buffered, but not on ZUNA 1.7.
  const auto convolve = [&](const std::string& type) -> const qir::Layer& {
    return SetStride(Make<qir::Conv2DLayer>(ConvolutionText(type, 64)));
  };
  EXPECT_EQ(Plan(convolve("i8s")), "convolution 0-15 store 0-15 double");
  EXPECT_EQ(Plan(convolve("f16")), "convolution 0-15 store 0-15 single");
  EXPECT_EQ(Plan(convolve("f16"), kDeepBlock, TargetId::ZUNA_1_7),
            "convolution 0-15 store 0-15 double");

  // The ReLU overwrites the convolution's result in banks 0 and 1, from where the pool reads it.
  auto& pooled = MakeComposite();
  SetStride(Append<qir::Conv2DLayer>(pooled, ConvolutionText("f16", 64)));
  Append<qir::ReLULayer>(pooled, "f16[1,8,8,64] -> f16[1,8,8,64]");
  SetStride(Append<qir::MaxPool2DLayer>(pooled, "f16[1,8,8,64] -> f16[1,4,4,64]"), 2)
      .filterShape = {2, 2};
  EXPECT_EQ(Plan(pooled), "convolution 0-1 -> 0-1 pool 0-1 -> 2-15 store 2-15 single in place");
}

// Behind the first 16 KB, buffers begin at even banks. But the two operands of a function, such as
// an addition, must lie side by side.
TEST_F(ShareBufferTest, OperandsOfAFunctionLieSideBySide) {
  // Each operand has 320 channels, which are 20 blocks of 1 KB and take 5 banks. The first one
  // would get banks 0 to 4, and the second one banks 6 to 10. So the first one moves up by a bank.
  // The addition works in place: then the command names the banks of the sum for the convolution,
  // too.
  auto& sum = MakeComposite();
  SetStride(Append<qir::Conv2DLayer>(sum, ConvolutionText("i8s", 320)));
  auto& add =
      Append<qir::ElementWiseAddLayer>(sum, "i8s[1,8,8,320] i8s[1,8,8,320] -> i8s[1,8,8,320]");
  EXPECT_EQ(Plan(sum),
            "convolution 12-15 load 1-10 function 1-10 -> 12-15 store 12-15 single in place");

  // The function can't work in place if its second operand has padded channels. Then the command
  // names the banks to which the convolution writes: those of the first operand.
  auto& pad = Make<qir::PadLayer>("i8s[1,8,8,318] i32[4,2]{0,0,0,0,0,0,1,1} _ -> i8s[1,8,8,320]");
  add.SetInput(1, pad.GetOutput());
  EXPECT_EQ(Plan(sum), "convolution 1-5 load 1-10 function 1-10 -> 12-15 store 12-15 single");
}

// The first command enlarges an image, and hands each tile to the convolution of the second one.
TEST_F(ShareBufferTest, TwoCommandsShareTheBanksThatFeedTheConvolutionBuffer) {
  constexpr auto target = TargetId::ZUNA_2_0;
  const Info producer = Describe(Make<qir::ResizeLayer>("f16[1,8,8,64] -> f16[1,16,16,64]"));
  const Info consumer = Describe(
      SetStride(Make<qir::Conv2DLayer>("f16[1,16,16,64] f16[8,2,2,64] _ -> f16[1,8,8,8]"), 2));

  // Choose the tiles of the second command, and derive those of the first one from them.
  TileEncodeConfig second =
      MakeConfig(target, consumer, GetSize(consumer.output), kDeepBlock, CommandRole::Consumer);
  second.packWidth = kDeepBlock.w;  // decides how many columns the convolution reads at a time
  TileEncodeConfig first;
  ASSERT_TRUE(tile::TileDerivation(target, producer).DeriveProducer(second, first));
  first.blocks.fill(kDeepBlock);
  first.walkerMode = ChooseWalkerMode(target, producer, first, CommandRole::Producer);

  // The resize writes to banks 0 to 2, from where its result goes to the convolution buffer. The
  // convolution writes to banks 8 to 15, from where its result goes to memory. Both commands must
  // name both ranges, as "next" and "store".
  const auto plan = PlanFusedPair(target, producer, first, consumer, second);
  ASSERT_TRUE(plan);
  EXPECT_EQ(ToText(plan->first), "next 0-2 load 3-6 pool 3-6 -> 0-2 store 8-15 single");
  EXPECT_EQ(ToText(plan->second), "next 0-2 convolution 8-15 store 8-15 single");
}

// If MayFitShareBuffer returns false for a tile, the search skips all larger tiles. So it must
// return false for these, too, and true for every tile that PlanSingle finds room for. This test
// checks both with random tiles of the layers below.
TEST_F(ShareBufferTest, TheQuickCheckRefusesOnlyTilesThatAreTooLarge) {
  auto& convolved = MakeComposite();
  SetStride(Append<qir::Conv2DLayer>(convolved, ConvolutionText("i8s", 64)));
  SetStride(Append<qir::AvgPool2DLayer>(convolved, "i8s[1,8,8,64] -> i8s[1,6,6,64]"))
      .filterShape = {3, 3};
  auto& global = Make<qir::AvgPool2DLayer>("f16[1,30,30,64] -> f16[1,1,1,64]");
  SetStride(global).filterShape = {30, 30};
  auto& rearranged = Make<qir::DepthToSpaceLayer>("i8s[1,60,50,16] -> i8s[1,120,100,4]");
  rearranged.blockSize = 2;
  const qir::Layer* layers[] = {
      &convolved,
      &global,
      &SetStride(Make<qir::Conv2DLayer>("f16[1,40,40,3] f16[99,3,3,3] _ -> f16[1,38,38,99]")),
      &SetStride(
          Make<qir::DepthwiseConv2DLayer>("i8s[1,40,40,96] i8s[1,3,3,96] _ -> i8s[1,38,38,96]")),
      &Make<qir::ElementWiseMulLayer>("i8s[1,50,50,200] i8s[1,50,50,200] -> i8s[1,50,50,200]"),
      &Make<qir::TransposeLayer>("f16[1,40,50,60] i32{0,1,3,2} -> f16[1,40,60,50]"),
      &Make<qir::ResizeLayer>("i8s[1,60,50,100] -> i8s[1,40,90,100]"),
      &rearranged,
      &Make<qir::SigmoidLayer>("f16[1,90,60,3] -> f16[1,90,60,3]"),
  };

  // Returns a random number from 1 to `most`.
  std::mt19937 random(1);
  const auto drawUpTo = [&](uint32_t most) {
    return std::uniform_int_distribution<uint32_t>(1, most)(random);
  };
  uint32_t planned = 0;  // how many tiles PlanSingle has found room for
  for (int i = 0; i < 3000 && !HasFailure(); ++i) {
    // Choose one of the four versions from ZUNA 1.5 to 2.1, a layer, and a block that suits both.
    const auto target = static_cast<TargetId::Kind>(TargetId::ZUNA_1_5 + i % 4);
    const Info info = Describe(*layers[drawUpTo(std::size(layers)) - 1]);
    const auto blocks = GetValidBlockConfigs(target, info, {.skipPitches = true});
    if (blocks.empty()) continue;
    const Block& block = blocks[drawUpTo(blocks.size()) - 1];

    // Choose a tile, and one that is at least as large along each axis.
    const TileSize small{drawUpTo(info.output.w), drawUpTo(info.output.h), drawUpTo(info.output.c)};
    const TileSize large{small.w + drawUpTo(20) - 1, small.h + drawUpTo(20) - 1,
                         small.c + drawUpTo(40) - 1};

    const TileEncodeConfig config = MakeConfig(target, info, small, block);
    const bool mayFit = MayFitShareBuffer(target, info, config);
    EXPECT_TRUE(mayFit || !MayFitShareBuffer(target, info, MakeConfig(target, info, large, block)));
    if (!PlanSingle(target, info, config)) continue;
    ++planned;
    EXPECT_TRUE(mayFit);
  }
  EXPECT_GT(planned, 500u);  // else the test would hardly check anything
}

// Encodes made-up banks, and compares all words of the command that aren't 0. A word holds the
// first and the last bank of one or two engines. Neighbouring fields have different numbers, so
// that the test fails if two are exchanged.
TEST_F(ShareBufferTest, EncodesTheBanksIntoTheCommand) {
  const ShrBufConfig config{.convolutionLoad = {1, 2},
                            .convolution = {3, 4},
                            .store = {5, 6},
                            .load = {7, 8},
                            .functionInput = {9, 10},
                            .functionResult = {11, 12},
                            .poolInput = {13, 14},
                            .poolResult = {15, 1},
                            .swapInput = {2, 3},
                            .swapResult = {4, 5},
                            .singleBuffered = true,
                            .inPlace = true};
  zuna1::CommandRecord record;
  record.words[109] = 1;  // belongs to another field, and must stay
  EncodeShrBufConfig(config, record);
  std::map<size_t, uint32_t> words;
  for (size_t i = 0; i < record.words.size(); ++i) {
    if (record.words[i] != 0) words[i] = record.words[i];
  }
  EXPECT_THAT(words,
              testing::ElementsAre(
                  testing::Pair(28, 1u << 26),       // singleBuffered
                  testing::Pair(43, 0x00002010),     // convolutionLoad
                  testing::Pair(47, 0x00403000),     // convolution
                  testing::Pair(51, 1u << 5),        // inPlace
                  testing::Pair(52, 0x0C0B0A09),     // functionInput and functionResult
                  testing::Pair(64, 0x010F0E0D),     // poolInput and poolResult
                  testing::Pair(70, 0x00006050),     // store
                  testing::Pair(71, 0x000201C0),     // load: 7 << 6 and 8 << 14
                  testing::Pair(109, 0x00543201)));  // swapInput, swapResult, the other field
}

}  // namespace
}  // namespace quiren::zuna::V1_X::shrbuf
