#include "proprietary/backends/zuna/v1/tiling/BlockConfigs.h"
#include "tests/support/TileTest.h"

namespace quiren::zuna::V1_X::tile {
namespace {

using compiler::TargetId;
using testing::ElementsAre;
using testing::ElementsAreArray;
using testing::IsEmpty;

// The engines work through a tile in blocks of one shape. These are the shapes for most layers:
// W8H4C16, for example, has 8 columns, 4 rows and 16 channels.
using enum Block::Id;

// All of these shapes except for the wide ones, W16H8C4 and W32H16C1.
constexpr int kOrdinaryShapes[] = {W8H4C16, W8H2C32,  W4H4C32,  W8H1C64, W4H2C64,
                                   W2H4C64, W4H1C128, W2H2C128, W1H4C128};
constexpr int kOrdinaryShapesAndW16H8C4[] = {W8H4C16, W8H2C32,  W4H4C32,  W8H1C64,  W4H2C64,
                                             W2H4C64, W4H1C128, W2H2C128, W1H4C128, W16H8C4};

// Checks which shapes of blocks are possible for a layer. Fully connected and depthwise layers have
// shapes of their own, which are numbered from 0.
class BlockConfigsTest : public test::TileTest {
 protected:
  // Return the ids of all shapes that the blocks of the command can have.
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

TEST_F(BlockConfigsTest, ShapesOfConvolutionsDependOnTheirParameters) {
  // A dilation of 2, 4 or 8 excludes some shapes, and the larger it is, the more.
  const char* with16Outputs = "f16[1,8,8,16] f16[16,3,3,16] f16[16] -> f16[1,8,8,16]";
  EXPECT_THAT(GetIds(MakeConv(with16Outputs)), ElementsAreArray(kOrdinaryShapes));
  EXPECT_THAT(
      GetIds(MakeConv(with16Outputs, /*stride=*/{1, 1}, /*dilation=*/{2, 2})),
      ElementsAre(W8H4C16, W8H2C32, W4H4C32, W8H1C64, W4H2C64, W2H4C64, W4H1C128, W2H2C128));
  EXPECT_THAT(GetIds(MakeConv(with16Outputs, /*stride=*/{1, 1}, /*dilation=*/{4, 4})),
              ElementsAre(W8H4C16, W8H2C32, W4H4C32, W8H1C64, W4H2C64, W4H1C128));
  EXPECT_THAT(GetIds(MakeConv(with16Outputs, /*stride=*/{1, 1}, /*dilation=*/{8, 8})),
              ElementsAre(W8H4C16, W8H2C32));

  // With 8 or more columns, a block only allows input pixels of up to 8190 bytes. These have 9000.
  EXPECT_THAT(GetIds(MakeConv("i8a[1,8,8,9000] i8a[16,1,1,9000] i32s[16] -> i8a[1,8,8,16]")),
              ElementsAre(W4H4C32, W4H2C64, W2H4C64, W4H1C128, W2H2C128, W1H4C128));

  // W16H8C4 is only possible for up to 4 output channels. It also needs a stride of 1, 2 or 4, and
  // a window of up to 64 pixels, so 9 x 9 are too many.
  const char* with3Outputs = "f16[1,8,8,16] f16[3,3,3,16] f16[3] -> f16[1,8,8,3]";
  EXPECT_THAT(GetIds(MakeConv(with3Outputs)), ElementsAreArray(kOrdinaryShapesAndW16H8C4));
  EXPECT_THAT(GetIds(MakeConv(with3Outputs, /*stride=*/{3, 3})), ElementsAreArray(kOrdinaryShapes));
  EXPECT_THAT(GetIds(MakeConv("f16[1,9,9,16] f16[3,9,9,16] f16[3] -> f16[1,1,1,3]")),
              ElementsAreArray(kOrdinaryShapes));
}

// A block must have 512 elements for the whole batch. The shapes 0, 1, 2 and 3 have 512, 256, 128
// and 64 channels, so they are for batches of 1, 2, 4 and 8. Other batches have no shape.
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

// A block of a depthwise convolution is a row or a column of 8 pixels. Both have another id if the
// command is fused with another one.
TEST_F(BlockConfigsTest, DepthwiseConvolutionsHaveShapesOfTheirOwn) {
  constexpr int kFusedRow = 0, kFusedColumn = 1, kRow = 2, kColumn = 3;
  const auto getIds = [this](int channels, bool isFused) {
    auto& conv = Make<qir::DepthwiseConv2DLayer>(
        fmt::format("i8a[1,8,8,{0}] i8a[1,3,3,{0}] i32s[{0}] -> i8a[1,6,6,{0}]", channels));
    conv.stride = conv.dilationRate = {1, 1};
    return GetIds(conv, TargetId::ZUNA_2_0, {.skipPitches = true, .isFused = isFused});
  };
  EXPECT_THAT(getIds(32, /*isFused=*/false), ElementsAre(kColumn, kRow));
  EXPECT_THAT(getIds(32, /*isFused=*/true), ElementsAre(kFusedColumn, kFusedRow));
  // The channels of a pixel can take up to 4094 bytes in a row, and up to 32,752 in a column.
  EXPECT_THAT(getIds(5000, /*isFused=*/false), ElementsAre(kColumn));
  EXPECT_THAT(getIds(40000, /*isFused=*/false), IsEmpty());
}

TEST_F(BlockConfigsTest, ShapesOfOtherLayersDependOnTheLayerAndTheTarget) {
  // W16H8C4 is possible because the result has no more than 4 channels. Before ZUNA 2.0, W8H4C16 is
  // the only other shape for a ReLU.
  const auto& relu = Make<qir::ReLULayer>("f16[1,8,8,3] -> f16[1,8,8,3]");
  EXPECT_THAT(GetIds(relu, TargetId::ZUNA_1_7), ElementsAre(W8H4C16, W16H8C4));
  EXPECT_THAT(GetIds(relu, TargetId::ZUNA_2_0), ElementsAreArray(kOrdinaryShapesAndW16H8C4));

  // A resize has at most two shapes on all targets.
  const auto& resize = Make<qir::ResizeLayer>("f16[1,8,8,3] -> f16[1,16,16,3]");
  EXPECT_THAT(GetIds(resize, TargetId::ZUNA_1_5), ElementsAre(W8H4C16));
  EXPECT_THAT(GetIds(resize, TargetId::ZUNA_1_7), ElementsAre(W8H4C16, W16H8C4));
  EXPECT_THAT(GetIds(resize, TargetId::ZUNA_2_1), ElementsAre(W8H4C16, W16H8C4));

  // The engine can only move pool windows of up to 8 x 8 pixels. A window of 9 x 9 is possible here
  // because it covers the whole image, but it allows fewer shapes. Before ZUNA 2.0, a pool must
  // have W8H4C16.
  auto& pool = Make<qir::AvgPool2DLayer>("i8a[1,9,9,64] -> i8a[1,1,1,64]");
  pool.stride = {1, 1};
  pool.filterShape = {3, 3};
  EXPECT_THAT(GetIds(pool), ElementsAreArray(kOrdinaryShapes));
  pool.filterShape = {9, 9};
  EXPECT_THAT(GetIds(pool), ElementsAre(W8H4C16, W8H2C32, W4H4C32));
  EXPECT_THAT(GetIds(pool, TargetId::ZUNA_1_5), ElementsAre(W8H4C16));

  // A SpaceToDepthLayer has a single shape, which depends on the channels of its input.
  for (const auto& [text, id] : {std::pair("i8a[1,8,8,1] -> i8a[1,4,4,4]", W32H16C1),
                                 {"i8a[1,8,8,4] -> i8a[1,4,4,16]", W16H8C4},
                                 {"i8a[1,8,8,8] -> i8a[1,4,4,32]", W8H4C16}}) {
    auto& layer = Make<qir::SpaceToDepthLayer>(text);
    layer.blockSize = 2;
    EXPECT_THAT(GetIds(layer, TargetId::ZUNA_1_5), ElementsAre(id));
    EXPECT_THAT(GetIds(layer, TargetId::ZUNA_2_1), ElementsAre(id));
  }
}

// A pitch is the distance between neighbouring pixels in memory, in elements. For W16H8C4, the
// input must have a pitch of 4, and the result a multiple of 4. For W8H4C16, both pitches must be
// multiples of 16 bytes, which are 8 elements here.
TEST_F(BlockConfigsTest, ShapesMustSuitTheDistanceOfPixelsInMemory) {
  Info info = Describe(Make<qir::ReLULayer>("f16[1,8,8,3] -> f16[1,8,8,3]"));
  const auto getIds = [&](uint32_t inputPitch, uint32_t outputPitch) {
    info.inputPitch = inputPitch;
    info.outputPitch = outputPitch;
    return GetIds(info, TargetId::ZUNA_1_7, {});
  };
  EXPECT_THAT(getIds(0, 0), ElementsAre(W8H4C16, W16H8C4));  // 0 means: not known yet
  EXPECT_THAT(getIds(4, 4), ElementsAre(W16H8C4));
  EXPECT_THAT(getIds(16, 16), ElementsAre(W8H4C16));
  EXPECT_THAT(getIds(4, 16), ElementsAre(W16H8C4));
  EXPECT_THAT(getIds(16, 4), IsEmpty());  // the input excludes W16H8C4, and the result W8H4C16

  // To begin at an aligned address, a command can also read a column before the first one that it
  // needs. Only wide blocks, such as W16H8C4, can skip this column.
  info.inputPitch = info.outputPitch = 0;
  info.leadingColumns = 1;
  EXPECT_THAT(GetIds(info, TargetId::ZUNA_1_7, {}), ElementsAre(W16H8C4));
}

}  // namespace
}  // namespace quiren::zuna::V1_X::tile
