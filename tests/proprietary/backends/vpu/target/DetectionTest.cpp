#include <fmt/ranges.h>

#include <random>

#include "tests/proprietary/backends/vpu/target/RandomLayers.h"

// Layers that work on boxes around objects: they move boxes, select the best ones, or find key
// points in them.

namespace quiren::vpu {
namespace {

using namespace qir;
using test::MakeVpuLayer;
using test::VpuLayer;

// Returns the text for a constant with random boxes in an image of 100 x 100 pixels. Coordinates
// are in eighths of a pixel. Each of the `rows` has a box for each class.
std::string MakeBoxes(uint32_t rows, uint32_t classes = 1) {
  std::mt19937 random(2);
  std::vector<uint32_t> corners;
  for (uint32_t i = 0; i < rows * classes; ++i) {
    const auto roll = [&](uint32_t low, uint32_t count) -> uint32_t {
      return low + random() % count;
    };
    const uint32_t x = roll(0, 400), y = roll(0, 400);
    corners.insert(corners.end(), {x, y, roll(x + 40, 300), roll(y + 40, 300)});
  }
  return fmt::format("u16a[{},{}]{{{}}}*0.125", rows, 4 * classes, fmt::join(corners, ","));
}

// Returns the text for a constant that tells which image each box belongs to: the first half to one
// image, the other half to the next.
std::string MakeIndexes(uint32_t rows) {
  std::vector<uint32_t> images(rows);
  for (uint32_t i = 0; i < rows; ++i) images[i] = 2 * i / rows;
  return fmt::format("i32{{{}}}", fmt::join(images, ","));
}

// Makes a layer that moves and resizes each of `rows` boxes, once for each class. Each box belongs
// to an image of 100 x 100 pixels or to a smaller one.
VpuLayer MakeTransform(uint32_t rows, uint32_t classes) {
  return MakeVpuLayer<BboxTransformLayer>(
      fmt::format("{} u8a[{},{}]*0.01+120 {} u16a[2,2]{{800,800,600,400}}*0.125 -> "
                  "u16a[{},{}]*0.125",
                  MakeBoxes(rows), rows, 4 * classes, MakeIndexes(rows), rows, 4 * classes));
}

// Makes a layer that selects the best of `rows` * `classes` boxes: at most `maxBoxes` of each
// image, or any number if `maxBoxes` is -1. `kernel` is the soft-NMS kernel, from 0 to 2: it
// decides what happens to boxes that overlap.
VpuLayer MakeNms(uint32_t rows, uint32_t classes, int32_t kernel, int32_t maxBoxes,
                 float scoreThreshold) {
  return MakeVpuLayer<BoxNmsLimitLayer>(
      fmt::format("u8a[{0},{1}]*0.00390625 {2} {3} -> "
                  "u8a[{4}]*0.00390625 u16a[{4},4]*0.125 i32[{4}] i32[{4}]",
                  rows, classes, MakeBoxes(rows, classes), MakeIndexes(rows), rows * classes),
      /*steps=*/1, [=](BoxNmsLimitLayer& layer) {
        layer.scoreThreshold = scoreThreshold;
        layer.maxNumBox = maxBoxes;
        layer.kernelKind = kernel;
        layer.IoUThreshold = 0.3125f;  // is stored exactly
        layer.sigma = 0.5f;
        layer.nmsScoreThreshold = 0.25f;
      });
}

// Makes a layer that finds the highest point of each heat map. Each of `rows` boxes has `points`
// maps, with `extent` x `extent` elements. The scale of the maps is a power of two, and thus exact:
// where a top is flat, the least difference would move it far.
VpuLayer MakeHeatmaps(uint32_t rows, uint32_t extent, uint32_t points) {
  return MakeVpuLayer<HeatmapMaxKeyLayer>(fmt::format(
      "u8a[{0},{1},{1},{2}]*0.0078125+7 {3} -> u8a[{0},{2}]*0.013+9 u16a[{0},{2},2]*0.125", rows,
      extent, points, MakeBoxes(rows)));
}

TEST(VpuDetectionTest, LayersGiveRightNumbers) {
  test::ExpectVpuRuns({
      MakeTransform(/*rows=*/1, /*classes=*/1),
      // The DSP supports at most 100 classes. With these, 126 boxes are the most that fit into its
      // memory.
      MakeTransform(/*rows=*/126, /*classes=*/100),

      MakeNms(/*rows=*/1, /*classes=*/2, /*kernel=*/0, /*maxBoxes=*/-1, /*scoreThreshold=*/0.25f),
      MakeNms(/*rows=*/20, /*classes=*/3, /*kernel=*/0, /*maxBoxes=*/5, /*scoreThreshold=*/0.5f),
      MakeNms(/*rows=*/20, /*classes=*/3, /*kernel=*/1, /*maxBoxes=*/-1, /*scoreThreshold=*/0.25f),
      MakeNms(/*rows=*/20, /*classes=*/3, /*kernel=*/2, /*maxBoxes=*/7, /*scoreThreshold=*/0.25f),

      MakeHeatmaps(/*rows=*/1, /*extent=*/2, /*points=*/1),
      MakeHeatmaps(/*rows=*/3, /*extent=*/56, /*points=*/17),  // needs several tiles
      MakeHeatmaps(/*rows=*/100, /*extent=*/9, /*points=*/5),
  });
}

// Runs a network twice that selects boxes by their scores. The first inference finds no box, and
// the second must still return the box that it finds.
TEST(VpuDetectionTest, ALaterInferenceCanFindMoreBoxes) {
  for (const int generation : {2, 3}) {  // of the DSP's driver
    SCOPED_TRACE(generation);
    test::VpuNetwork network(compiler::TargetId::VPU, generation);
    network.Add(
        MakeNms(/*rows=*/1, /*classes=*/2, /*kernel=*/0, /*maxBoxes=*/-1, /*scoreThreshold=*/0.25f),
        /*asInt8=*/false);
    const auto runtime = compiler::Compile(network.graph.module, network.options).runtime;
    ASSERT_TRUE(runtime && runtime->Prepare());

    // The score of the box is 0, which is below the threshold, and then 200 / 256.
    for (const uint8_t score : {0, 200}) {
      const uint8_t scores[] = {0, score};  // of both classes; class 0 is the background
      uint8_t found[2] = {};                // the scores of the selected boxes
      std::array<uint32_t, 4> others[3];    // boxes, classes and images, which aren't checked
      ASSERT_TRUE(runtime->SetInferenceInput(0, scores, sizeof(scores)));
      ASSERT_TRUE(runtime->SetInferenceOutput(0, found, sizeof(found)));
      for (size_t i : {0, 1, 2}) {
        // There is room for two results: a box takes 8 bytes, a class or an image 4.
        runtime->SetInferenceOutput(i + 1, &others[i], i == 0 ? 16 : 8);
      }
      EXPECT_TRUE(runtime->Inference());
      EXPECT_EQ(found[0], score);
    }
  }
}

constexpr test::RandomVpuLayer kKinds[] = {
    {"BoxTransform",
     [](test::Dice& dice) {
       const uint32_t rows = dice.Roll(1, 128);
       return MakeTransform(rows, dice.Roll(1, 100));
     }},
    {"BoxNms",
     [](test::Dice& dice) {
       const uint32_t rows = dice.Roll(1, 300), classes = dice.Roll(1, 20);
       const int32_t kernel = dice.Roll(0, 2), maxBoxes = dice.Roll(0, 50) - 1;
       return MakeNms(rows, classes, kernel, maxBoxes, /*scoreThreshold=*/dice.Roll(0, 3) * 0.25f);
     }},
    {"HeatmapMaxKey",
     [](test::Dice& dice) {
       const uint32_t rows = dice.Roll(1, 50), extent = dice.Roll(2, 80);
       return MakeHeatmaps(rows, extent, dice.Roll(1, 20));
     }},
};

class VpuRandomDetectionTest : public testing::TestWithParam<test::RandomVpuLayer> {};

// Makes random layers of one kind, as RandomVpuLayer::ExpectRuns() explains.
TEST_P(VpuRandomDetectionTest, SupportedLayersGiveRightNumbers) { GetParam().ExpectRuns(); }

INSTANTIATE_TEST_SUITE_P(, VpuRandomDetectionTest, testing::ValuesIn(kKinds),
                         [](const auto& info) { return info.param.name; });

// The boxes are inputs here, and thus random numbers. So in many boxes, the right edge lies left of
// the left one.
TEST(VpuDetectionTest, LayersInHalfPrecisionGiveRightNumbers) {
  const auto select = [](BoxNmsLimitLayer& layer) {
    layer.scoreThreshold = 0.5f;
    layer.maxNumBox = -1;
    layer.IoUThreshold = 0.3f;
  };
  test::ExpectVpuRuns(
      {
          // The extents of the two images are the bits of 96.0 (22016) and 48.0 (20992).
          MakeVpuLayer<BboxTransformLayer>(
              "f16[5,4] f16[5,12] i32{0,0,0,1,1} f16[2,2]{22016,22016,20992,20992} -> f16[5,12]"),
          MakeVpuLayer<BoxNmsLimitLayer>("f16[6,3] f16[6,12] i32{0,0,0,1,1,1} -> "
                                         "f16[18] f16[18,4] i32[18] i32[18]",
                                         /*steps=*/1, select),
          MakeVpuLayer<HeatmapMaxKeyLayer>("f16[3,9,9,5] f16[3,4] -> f16[3,5] f16[3,5,2]"),
      },
      compiler::TargetId::VPU_FPU);
}

}  // namespace
}  // namespace quiren::vpu
