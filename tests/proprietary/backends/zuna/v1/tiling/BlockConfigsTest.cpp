#include "proprietary/backends/zuna/v1/tiling/BlockConfigs.h"
#include "tests/support/TileTest.h"

namespace quiren::zuna::V1_X::tile {
namespace {

using compiler::TargetId;
using testing::ElementsAre;
using testing::IsEmpty;

// The engines work through a tile in blocks of one shape. Most layers have the shapes of
// `Block::Id`: 0 to 8 are for 16 channels or more, 9 is for 4 channels, and 10 for 1. Fully
// connected and depthwise layers have shapes of their own, which are numbered from 0.
class BlockConfigsTest : public test::TileTest {
 protected:
  // Return the ids of all shapes that the command can have.
  std::vector<int> GetIds(const qir::Layer& layer, TargetId::Kind target = TargetId::ZUNA_2_0,
                          BlockRules rules = {.skipPitches = true}) {
    return GetIds(Describe(layer), target, rules);
  }
  std::vector<int> GetIds(const Info& info, TargetId::Kind target, BlockRules rules) {
    std::vector<int> ids;
    for (const Block& block : GetValidBlockConfigs(target, info, rules)) {
      ids.push_back(block.id);
    }
    return ids;
  }

  qir::Conv2DLayer& MakeConv(const std::string& text, NNSize stride = {1, 1},
                             NNSize dilation = {1, 1}) {
    auto& conv = Make<qir::Conv2DLayer>(text);
    conv.stride = stride;
    conv.dilationRate = dilation;
    return conv;
  }
};

TEST_F(BlockConfigsTest, ConvolutionsTakeBlocksOf4ChannelsOnlyForFewOutputs) {
  // The larger the dilation, the fewer shapes can hold columns that lie so far apart.
  const char* deep = "f16[1,8,8,16] f16[16,3,3,16] f16[16] -> f16[1,8,8,16]";
  EXPECT_THAT(GetIds(MakeConv(deep)), ElementsAre(0, 1, 2, 3, 4, 5, 6, 7, 8));
  EXPECT_THAT(GetIds(MakeConv(deep, {1, 1}, {2, 2})), ElementsAre(0, 1, 2, 3, 4, 5, 6, 7));
  EXPECT_THAT(GetIds(MakeConv(deep, {1, 1}, {4, 4})), ElementsAre(0, 1, 2, 3, 4, 6));
  EXPECT_THAT(GetIds(MakeConv(deep, {1, 1}, {8, 8})), ElementsAre(0, 1));
  // A row of the wider blocks would have more channels than the engine can count.
  EXPECT_THAT(GetIds(MakeConv("i8a[1,8,8,9000] i8a[16,1,1,9000] i32s[16] -> i8a[1,8,8,16]")),
              ElementsAre(2, 4, 5, 6, 7, 8));

  // Blocks of 4 channels also need a stride of 1, 2 or 4, and a window of up to 64 pixels.
  const char* shallow = "f16[1,8,8,16] f16[3,3,3,16] f16[3] -> f16[1,8,8,3]";
  EXPECT_THAT(GetIds(MakeConv(shallow)), ElementsAre(0, 1, 2, 3, 4, 5, 6, 7, 8, 9));
  EXPECT_THAT(GetIds(MakeConv(shallow, {3, 3})), ElementsAre(0, 1, 2, 3, 4, 5, 6, 7, 8));
  EXPECT_THAT(GetIds(MakeConv("f16[1,9,9,16] f16[3,9,9,16] f16[3] -> f16[1,1,1,3]")),
              ElementsAre(0, 1, 2, 3, 4, 5, 6, 7, 8));
}

// Only batches of 1, 2, 4 and 8 have one.
TEST_F(BlockConfigsTest, FullyConnectedLayersHaveOneShapeForEachBatch) {
  const auto getIds = [this](int batch) {
    return GetIds(Make<qir::FullyConnectedLayer>(
        fmt::format("f16[{0},64] f16[100,64] f16[100] -> f16[{0},100]", batch)));
  };
  EXPECT_THAT(getIds(1), ElementsAre(0));
  EXPECT_THAT(getIds(4), ElementsAre(2));
  EXPECT_THAT(getIds(3), IsEmpty());
  EXPECT_THAT(getIds(16), IsEmpty());
}

// They depend on whether the command shares its tiles with another one. The more channels there
// are, the fewer shapes suit them.
TEST_F(BlockConfigsTest, DepthwiseConvolutionsHaveShapesOfTheirOwn) {
  const auto getIds = [this](int channels, bool isFused) {
    auto& conv = Make<qir::DepthwiseConv2DLayer>(
        fmt::format("i8a[1,8,8,{0}] i8a[1,3,3,{0}] i32s[{0}] -> i8a[1,6,6,{0}]", channels));
    conv.stride = conv.dilationRate = {1, 1};
    return GetIds(conv, TargetId::ZUNA_2_0, {.skipPitches = true, .isFused = isFused});
  };
  EXPECT_THAT(getIds(32, false), ElementsAre(3, 2));
  EXPECT_THAT(getIds(32, true), ElementsAre(1, 0));
  EXPECT_THAT(getIds(5000, false), ElementsAre(3));
  EXPECT_THAT(getIds(40000, false), IsEmpty());
}

TEST_F(BlockConfigsTest, ShapesOfOtherLayersDependOnTheGeneration) {
  const auto& relu = Make<qir::ReLULayer>("f16[1,8,8,3] -> f16[1,8,8,3]");
  EXPECT_THAT(GetIds(relu, TargetId::ZUNA_1_7), ElementsAre(0, 9));
  EXPECT_THAT(GetIds(relu, TargetId::ZUNA_2_0), ElementsAre(0, 1, 2, 3, 4, 5, 6, 7, 8, 9));
  const auto& resize = Make<qir::ResizeLayer>("f16[1,8,8,3] -> f16[1,16,16,3]");
  EXPECT_THAT(GetIds(resize, TargetId::ZUNA_1_5), ElementsAre(0));
  EXPECT_THAT(GetIds(resize, TargetId::ZUNA_1_7), ElementsAre(0, 9));
  EXPECT_THAT(GetIds(resize, TargetId::ZUNA_2_1), ElementsAre(0, 9));

  auto& pool = Make<qir::AvgPool2DLayer>("i8a[1,9,9,64] -> i8a[1,1,1,64]");
  pool.stride = {1, 1};
  pool.filterShape = {3, 3};
  EXPECT_THAT(GetIds(pool), ElementsAre(0, 1, 2, 3, 4, 5, 6, 7, 8));
  pool.filterShape = {9, 9};
  EXPECT_THAT(GetIds(pool), ElementsAre(0, 1, 2));
  EXPECT_THAT(GetIds(pool, TargetId::ZUNA_1_5), ElementsAre(0));

  // Where blocks of pixels are rearranged, the input's channels decide.
  for (const auto& [text, id] : {std::pair("i8a[1,8,8,1] -> i8a[1,4,4,4]", 10),
                                 {"i8a[1,8,8,4] -> i8a[1,4,4,16]", 9},
                                 {"i8a[1,8,8,8] -> i8a[1,4,4,32]", 0}}) {
    auto& layer = Make<qir::SpaceToDepthLayer>(text);
    layer.blockSize = 2;
    EXPECT_THAT(GetIds(layer, TargetId::ZUNA_1_5), ElementsAre(id));
    EXPECT_THAT(GetIds(layer, TargetId::ZUNA_2_1), ElementsAre(id));
  }
}

// Blocks of 4 channels need pixels that lie 4 channels apart in memory, larger ones need pixels
// that lie a multiple of 16 bytes apart.
TEST_F(BlockConfigsTest, ShapesMustSuitTheDistanceOfPixelsInMemory) {
  Info info = Describe(Make<qir::ReLULayer>("f16[1,8,8,3] -> f16[1,8,8,3]"));
  const auto getIds = [&](uint32_t inputPitch, uint32_t outputPitch) {
    info.inputPitch = inputPitch;
    info.outputPitch = outputPitch;
    return GetIds(info, TargetId::ZUNA_1_7, {});
  };
  EXPECT_THAT(getIds(0, 0), ElementsAre(0, 9));  // not known yet
  EXPECT_THAT(getIds(4, 4), ElementsAre(9));
  EXPECT_THAT(getIds(16, 16), ElementsAre(0));
  EXPECT_THAT(getIds(4, 16), ElementsAre(9));
  EXPECT_THAT(getIds(16, 4), IsEmpty());

  // Only wide blocks can leave out a column that is read because an address has to be aligned.
  info.inputPitch = info.outputPitch = 0;
  info.leadingColumns = 1;
  EXPECT_THAT(GetIds(info, TargetId::ZUNA_1_7, {}), ElementsAre(9));
}

}  // namespace
}  // namespace quiren::zuna::V1_X::tile
