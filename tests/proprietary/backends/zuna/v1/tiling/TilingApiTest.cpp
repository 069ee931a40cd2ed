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
  // Returns "yes" or "no" for each of ZUNA 1.5, 1.7, 2.0 and 2.1: does the layer fit its buffers?
  std::string Ask(const qir::Layer& layer, const TilingQuery& query = {}) {
    std::string answers;
    for (const auto target :
         {TargetId::ZUNA_1_5, TargetId::ZUNA_1_7, TargetId::ZUNA_2_0, TargetId::ZUNA_2_1}) {
      answers += TilingApiQuery(target, options, layer, query) ? " yes" : " no";
    }
    return answers.substr(1);
  }

  CompilerOptions options;
};

TEST_F(TilingApiTest, ConvolutionsMustFitTheConvolutionBuffer) {
  const auto ask = [this](const std::string& type) {
    auto& conv = Make<qir::Conv2DLayer>(
        fmt::format("{0}[1,14,14,512] {0}[512,3,3,512] {0}[512] -> {0}[1,7,7,512]", type));
    conv.stride = {2, 2};
    conv.padding = {.right = 1, .bottom = 1};
    conv.dilationRate = {1, 1};
    return Ask(conv);
  };
  EXPECT_EQ(ask("f16"), "no no no yes");
  EXPECT_EQ(ask("u8a"), "yes yes yes yes");
}

TEST_F(TilingApiTest, FullyConnectedLayersHaveUpTo255Tiles) {
  const auto ask = [this](uint32_t outputs) {
    return Ask(Make<qir::FullyConnectedLayer>(
        fmt::format("u8a[8,256] u8a[{0},256] i32s[{0}] -> u8a[8,{0}]", outputs)));
  };
  EXPECT_EQ(ask(16320), "yes yes yes yes");
  EXPECT_EQ(ask(16321), "no no no no");
}

// Too many channels, a kind of layer without a command, and heights that are unknown or 0. Only the
// batch may be dynamic.
TEST_F(TilingApiTest, LayersWithoutACommandDontFit) {
  EXPECT_EQ(Ask(Make<qir::ElementWiseAddLayer>("f16[1,70000] f16[1,70000] -> f16[1,70000]")),
            "no no no no");
  EXPECT_EQ(Ask(Make<qir::MeanLayer>("f16[1,8,8,16] i32{1} -> f16[1,8,16]")), "no no no no");
  EXPECT_EQ(Ask(Make<qir::ReLULayer>("f16[1,?,8,16] -> f16[1,?,8,16]")), "no no no no");
  EXPECT_EQ(Ask(Make<qir::ReLULayer>("f16[1,0,8,16] -> f16[1,0,8,16]")), "no no no no");
  EXPECT_EQ(Ask(Make<qir::ReLULayer>("f16[?,8,8,16] -> f16[?,8,8,16]")), "yes yes yes yes");

  // The stride of a transposed convolution is deconvRate + 1: here it is 0.
  auto& transposed =
      Make<qir::TransposeConv2DVariant>("f16[1,8,8,4] f16[4,2,2,4] _ -> f16[1,9,9,4]");
  transposed.stride = transposed.dilationRate = {1, 1};
  transposed.deconvRate = {0u - 1, 0u - 1};
  EXPECT_EQ(Ask(transposed), "no no no no");
}

// Other DepthToSpace layers are rewritten to copies.
TEST_F(TilingApiTest, TheAcceleratorRearrangesBlocksOf2x2PixelsWith4Or16Channels) {
  const auto ask = [this](const std::string& text, int32_t block) {
    auto& layer = Make<qir::DepthToSpaceLayer>(text);
    layer.blockSize = block;
    return SupportsSoftwareDepthToSpace(options, layer);
  };
  EXPECT_TRUE(ask("u8a[1,8,8,16] -> u8a[1,16,16,4]", 2));
  EXPECT_TRUE(ask("u8a[1,8,8,4] -> u8a[1,16,16,1]", 2));
  EXPECT_FALSE(ask("u8a[1,8,8,8] -> u8a[1,16,16,2]", 2));
  EXPECT_FALSE(ask("u8a[1,8,8,16] -> u8a[1,32,32,1]", 4));
}

// The rates come from options, and the search divides by them.
TEST_F(TilingApiTest, FindsTilesForUnusualClockRates) {
  options.zunaBandwidth = 500;
  options.zunaFrequency = 65536;
  auto& conv = Make<qir::Conv2DLayer>("u8a[1,99,99,64] u8a[99,3,3,64] i32s[99] -> u8a[1,97,97,99]");
  conv.stride = conv.dilationRate = {1, 1};
  EXPECT_FALSE(
      FindTiles(tile::GetTilingSettings(TargetId::ZUNA_2_0, options), {Describe(conv)}).empty());
}

// There is no room for the constants of all 4,080 channels at once, however small the tiles are.
// The search must see that without a look at every width and height.
TEST_F(TilingApiTest, FindsTilesOfManyChannelsQuickly) {
  auto& conv =
      Make<qir::Conv2DLayer>("u8a[1,999,999,3] u8a[4080,1,1,3] i32s[4080] -> u8a[1,999,999,4080]");
  conv.stride = conv.dilationRate = {1, 1};
  const std::clock_t start = std::clock();
  EXPECT_FALSE(
      FindTiles(tile::GetTilingSettings(TargetId::ZUNA_2_0, options), {Describe(conv)}).empty());
  EXPECT_LT(std::clock() - start, 2 * CLOCKS_PER_SEC);  // 20 s for every size, else 10 ms
}

// The question may come before anything else has checked the layer. So it must have an answer for
// types and parameters that no accelerator takes, too.
TEST_F(TilingApiTest, EveryLayerGetsAnAnswer) {
  using enum qir::DataType;
  for (const qir::DataType type : {Int8Asymmetric, Float32, Int64, Raw}) {
    test::AddEveryLayer(graph, *context.CreateTensor({type, {1, 2, 4, 8}}));
    for (const qir::Layer& layer : graph) {
      for (qir::OpResult& result : layer.GetOutputs()) result.shape.type = type;
      const bool fits = TilingApiQuery(TargetId::ZUNA_2_0, options, layer);
      if (layer.Is<qir::ReLULayer>()) {
        EXPECT_EQ(fits, type != Raw) << type;  // whose elements have no size
      }
    }
    graph.Clear();
  }
}

}  // namespace
}  // namespace quiren::zuna::V1_X
