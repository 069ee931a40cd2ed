#include <ctime>

#include "compiler/CompilerOptions.h"
#include "proprietary/backends/zuna/v1/tiling/Tiling.h"
#include "proprietary/backends/zuna/v1/tiling/TilingApi.h"
#include "tests/support/EveryLayer.h"
#include "tests/support/TileTest.h"

namespace quiren::zuna::V1_X {
namespace {

using compiler::TargetId;

class TilingApiTest : public test::TileTest {
 protected:
  // Returns "yes" or "no" for each of ZUNA 1.5, 1.7, 2.0 and 2.1, in this order: can it run the
  // layer with tiles that fit its buffers? The result is "no no no yes" if only ZUNA 2.1 can.
  std::string AskEachVersion(const qir::Layer& layer, const TilingQuery& query = {}) {
    std::string answers;
    for (const auto target :
         {TargetId::ZUNA_1_5, TargetId::ZUNA_1_7, TargetId::ZUNA_2_0, TargetId::ZUNA_2_1}) {
      answers += TilingApiQuery(target, options, layer, query) ? " yes" : " no";
    }
    return answers.substr(1);
  }

  CompilerOptions options;
};

// Even the smallest tiles of this convolution need much room for their weights. In half precision,
// the convolution buffer can't hold the next tile beside the current one. Only ZUNA 2.1 can load a
// tile over the one before. 8-bit tiles are half as large, and fit every version.
TEST_F(TilingApiTest, ConvolutionsMustFitTheConvolutionBuffer) {
  const auto ask = [this](const std::string& type) {
    auto& conv = Make<qir::Conv2DLayer>(
        fmt::format("{0}[1,14,14,512] {0}[512,3,3,512] {0}[512] -> {0}[1,7,7,512]", type));
    conv.stride = {2, 2};
    conv.padding = {.right = 1, .bottom = 1};
    conv.dilationRate = {1, 1};
    return AskEachVersion(conv);
  };
  EXPECT_EQ(ask("f16"), "no no no yes");
  EXPECT_EQ(ask("u8a"), "yes yes yes yes");
}

// A tile of a fully connected layer has 512 elements, so it has 64 outputs for a batch of 8.
TEST_F(TilingApiTest, FullyConnectedLayersHaveUpTo255Tiles) {
  const auto ask = [this](uint32_t outputs) {
    return AskEachVersion(Make<qir::FullyConnectedLayer>(
        fmt::format("u8a[8,256] u8a[{0},256] i32s[{0}] -> u8a[8,{0}]", outputs)));
  };
  constexpr uint32_t kMaxOutputs = 255 * 64;
  EXPECT_EQ(ask(kMaxOutputs), "yes yes yes yes");
  EXPECT_EQ(ask(kMaxOutputs + 1), "no no no no");
}

// No version can run these layers, whatever the tiles. One is accepted for comparison.
TEST_F(TilingApiTest, LayersWithoutACommandDontFit) {
  // A result can have at most 65,535 channels.
  EXPECT_EQ(
      AskEachVersion(Make<qir::ElementWiseAddLayer>("f16[1,70000] f16[1,70000] -> f16[1,70000]")),
      "no no no no");
  // There is no command for this kind of layer.
  EXPECT_EQ(AskEachVersion(Make<qir::MeanLayer>("f16[1,8,8,16] i32{1} -> f16[1,8,16]")),
            "no no no no");
  // The height is dynamic, or 0. Only the batch may be dynamic.
  EXPECT_EQ(AskEachVersion(Make<qir::ReLULayer>("f16[1,?,8,16] -> f16[1,?,8,16]")), "no no no no");
  EXPECT_EQ(AskEachVersion(Make<qir::ReLULayer>("f16[1,0,8,16] -> f16[1,0,8,16]")), "no no no no");
  EXPECT_EQ(AskEachVersion(Make<qir::ReLULayer>("f16[?,8,8,16] -> f16[?,8,8,16]")),
            "yes yes yes yes");

  // The stride of a transposed convolution is deconvRate + 1: here it is 0.
  auto& transposed =
      Make<qir::TransposeConv2DVariant>("f16[1,8,8,4] f16[4,2,2,4] _ -> f16[1,9,9,4]");
  transposed.stride = transposed.dilationRate = {1, 1};
  transposed.deconvRate = {0u - 1, 0u - 1};
  EXPECT_EQ(AskEachVersion(transposed), "no no no no");
}

// A DepthToSpaceLayer turns the channels of each pixel into a square of pixels. The accelerator has
// a command for this if the squares have 2 x 2 pixels, and the input 4 or 16 channels. All other
// such layers are rewritten to copies.
TEST_F(TilingApiTest, TheAcceleratorRearrangesBlocksOf2x2PixelsWith4Or16Channels) {
  const auto hasCommand = [this](const std::string& text, int32_t blockSize) {
    auto& layer = Make<qir::DepthToSpaceLayer>(text);
    layer.blockSize = blockSize;
    return SupportsSoftwareDepthToSpace(options, layer);
  };
  EXPECT_TRUE(hasCommand("u8a[1,8,8,16] -> u8a[1,16,16,4]", 2));
  EXPECT_TRUE(hasCommand("u8a[1,8,8,4] -> u8a[1,16,16,1]", 2));
  EXPECT_FALSE(hasCommand("u8a[1,8,8,8] -> u8a[1,16,16,2]", 2));
  EXPECT_FALSE(hasCommand("u8a[1,8,8,16] -> u8a[1,32,32,1]", 4));
}

// The clock rates come from options, and the search divides by them. So they must not become 0
// when they are converted to other units or to fewer bits.
TEST_F(TilingApiTest, FindsTilesForUnusualClockRates) {
  options.zunaBandwidth = 500;    // MB/s, which is less than one byte a nanosecond
  options.zunaFrequency = 65536;  // MHz; the lower 16 bits are 0
  auto& conv = Make<qir::Conv2DLayer>("u8a[1,99,99,64] u8a[99,3,3,64] i32s[99] -> u8a[1,97,97,99]");
  conv.stride = conv.dilationRate = {1, 1};
  EXPECT_FALSE(
      FindTiles(tile::GetTilingSettings(TargetId::ZUNA_2_0, options), {Describe(conv)}).empty());
}

// The accelerator has no room for the constants of all 4,080 channels at once, so tiles with all
// channels never fit, whatever their width and height. The search must skip these tiles without
// trying every width and height.
TEST_F(TilingApiTest, FindsTilesOfManyChannelsQuickly) {
  auto& conv =
      Make<qir::Conv2DLayer>("u8a[1,999,999,3] u8a[4080,1,1,3] i32s[4080] -> u8a[1,999,999,4080]");
  conv.stride = conv.dilationRate = {1, 1};
  const std::clock_t start = std::clock();
  EXPECT_FALSE(
      FindTiles(tile::GetTilingSettings(TargetId::ZUNA_2_0, options), {Describe(conv)}).empty());
  // The search takes about 10 ms. If it tried every size, it would take 20 s.
  EXPECT_LT(std::clock() - start, 2 * CLOCKS_PER_SEC);
}

// Passes may call TilingApiQuery before anything else has checked the layer. So the function must
// return an answer, and not crash, even for types and parameters that no accelerator supports. Only
// the answers for a ReLU are compared.
TEST_F(TilingApiTest, EveryLayerGetsAnAnswer) {
  using enum qir::DataType;
  for (const qir::DataType type : {Int8Asymmetric, Float32, Int64, Raw}) {
    test::AddEveryLayer(graph, *context.CreateTensor({type, {1, 2, 4, 8}}));
    for (const qir::Layer& layer : graph) {
      for (qir::OpResult& result : layer.GetOutputs()) result.shape.type = type;
      const bool fits = TilingApiQuery(TargetId::ZUNA_2_0, options, layer);
      if (layer.Is<qir::ReLULayer>()) {
        EXPECT_EQ(fits, type != Raw) << type;  // elements of the type Raw have no size
      }
    }
    graph.Clear();
  }
}

}  // namespace
}  // namespace quiren::zuna::V1_X
