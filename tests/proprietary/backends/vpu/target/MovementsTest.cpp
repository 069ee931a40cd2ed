#include "tests/support/VpuNetwork.h"

// Networks of one layer that moves, resizes, selects or compares numbers. In the texts, braces
// stand for a constant, and "*0.1+9" for the scale 0.1 and the zero point 9.

namespace quiren::vpu {
namespace {

using namespace qir;
using test::ExpectVpuRuns;
using test::MakeVpuLayer;

// How far results may be from those of the plain kernels: not at all, or by one step of their
// scale. MakeVpuLayer() uses one step if a call doesn't say how far.
constexpr float kExact = 0, kOneStep = 1;

// The first constant of a slice has the position where it begins along each axis. The second one
// has its extents or, for a StridedSliceLayer, the distance from one copied element to the next.
TEST(VpuMovementNetworksTest, SlicesAndSplitsGiveRightNumbers) {
  const auto alongAxis = [](uint32_t value) {
    return [=](SplitLayer& layer) { layer.axis = value, layer.equalSize = true; };
  };
  ExpectVpuRuns({
      MakeVpuLayer<SliceLayer>("u8a[2,5,7,3]*0.1+9 i32{1,0,2,1} i32{1,5,4,2} -> u8a[1,5,4,2]*0.1+9",
                               kExact),
      // These 300 x 700 bytes don't fit into the DSP's memory, so they are copied in tiles.
      MakeVpuLayer<SliceLayer>("u8a[300,700] i32{100,3} i32{200,690} -> u8a[200,690]", kExact),
      // Copies the rows 4, 2 and 0, and of each row the columns 1, 6 and 11.
      MakeVpuLayer<StridedSliceLayer>("u8a[9,12] i32{4,1} i32{-2,5} -> u8a[3,3]", kExact),
      MakeVpuLayer<SplitLayer>("u8a[2,12,7,3]*0.1+9 -> u8a[2,2,7,3]*0.1+9x6", kExact, alongAxis(1)),
      MakeVpuLayer<SplitLayer>("u8a[4,300] -> u8a[4,100]x3", kExact, alongAxis(1)),
      MakeVpuLayer<SplitLayer>("u8a[4,3,1,2] -> u8a[2,3,1,2]x2", kExact, alongAxis(0)),
  });
}

TEST(VpuMovementNetworksTest, RearrangedTensorsHaveRightNumbers) {
  const auto withBlocksOf3x3 = [](auto& layer) { layer.blockSize = 3; };
  const auto alongAxis = [](uint32_t value) { return [=](auto& layer) { layer.axis = value; }; };
  ExpectVpuRuns({
      // The constant tells for each axis of the result which axis of the operand it is.
      MakeVpuLayer<TransposeLayer>("u8a[2,5,7,3]*0.1+9 i32{3,0,2,1} -> u8a[3,2,7,5]*0.1+9", kExact),
      MakeVpuLayer<TransposeLayer>("u8a[5,100,301] i32{0,2,1} -> u8a[5,301,100]", kExact),
      // The constant tells how often the tensor is repeated along each axis.
      MakeVpuLayer<TileLayer>("u8a[2,5,7,3]*0.1+9 i32{1,2,1,4} -> u8a[2,10,7,12]*0.1+9", kExact),
      MakeVpuLayer<TileLayer>("u8a[5,100,301] i32{2,1,1} -> u8a[10,100,301]", kExact),
      // The blocks have 2 x 3 pixels. Before the images are cut into blocks, they get another row
      // at the top, and two more columns on the right.
      MakeVpuLayer<SpaceToBatchLayer>(
          "u8a[2,5,7,3]*0.1+9 i32{2,3} i32[2,2]{1,0,0,2} -> u8a[12,3,3,3]*0.1+9", kExact),
      // Not even one block of 2 x 2 pixels fits into the DSP's memory with all of its channels, so
      // tiles have only a part of the channels.
      MakeVpuLayer<SpaceToBatchLayer>(
          "u8a[1,4,4,60000] i32{2,2} i32[2,2]{0,0,0,0} -> u8a[4,2,2,60000]", kExact),
      MakeVpuLayer<SpaceToDepthLayer>("u8a[2,6,9,5] -> u8a[2,2,3,45]", kExact, withBlocksOf3x3),
      MakeVpuLayer<DepthToSpaceLayer>("u8a[2,2,3,45] -> u8a[2,6,9,5]", kExact, withBlocksOf3x3),
      MakeVpuLayer<PackLayer>("u8a[5,7]*0.1+9x3 -> u8a[5,3,7]*0.1+9", kExact, alongAxis(1)),
      // The constant has the positions that are copied along axis 1.
      MakeVpuLayer<GatherLayer>("u8a[5,7,3]*0.1+9 i32{6,0,0,2} -> u8a[5,4,3]*0.1+9", kExact,
                                alongAxis(1)),
      // The operands are the extents of the result, and the value of its elements.
      MakeVpuLayer<FillLayer>("i32{2,5,7} u8a[1] -> u8a[2,5,7]", kExact),
  });
}

// The constant of a reduction lists the axes that are reduced, and -1 is the last one.
TEST(VpuMovementNetworksTest, ReductionsAndTopKGiveRightNumbers) {
  ExpectVpuRuns({
      MakeVpuLayer<ReduceMaxLayer>("u8a[2,5,7,3]*0.1+9 i32{1,-1} -> u8a[2,7]*0.1+9", kExact),
      MakeVpuLayer<ReduceAnyLayer>("bool[2,5,7,3] i32{1,-1} -> bool[2,7]", kExact),
      // The result has another scale than the input, so the passes add a conversion behind the
      // layer.
      MakeVpuLayer<ReduceMinLayer>("u8a[3,400,301]*0.1+9 i32{1} -> u8a[3,301]*0.2"),
      // Finds the four largest elements along the last axis, and their positions.
      MakeVpuLayer<TopKLayer>("u8a[2,5,30]*0.1+9 i32[]{4} -> u8a[2,5,4]*0.1+9 i32[2,5,4]", kExact),
      // This tensor fits into the larger of the DSP's two memory banks, but not twice. So the DSP
      // can't use double buffering.
      MakeVpuLayer<TopKLayer>("u8a[1,8400,10] i32[]{1} -> u8a[1,8400,1] i32[1,8400,1]", kExact),
  });
}

TEST(VpuMovementNetworksTest, PReluAndSelectGiveRightNumbers) {
  ExpectVpuRuns({
      // The constant has the factors for negative numbers: one for each channel, or one for all.
      MakeVpuLayer<PReluLayer>("u8a[2,5,7,3]*0.1+99 u8a{0,130,255}*0.01+60 -> u8a[2,5,7,3]*0.1+99"),
      MakeVpuLayer<PReluLayer>("u8a[2,5,7]*0.1+99 u8a{200}*0.01+60 -> u8a[2,5,7]*0.07+50"),
      // The third operand tells for each element which of the other two it is taken from.
      MakeVpuLayer<SelectLayer>("u8a[2,5,7,3]*0.1+99 u8a[2,5,7,3]*0.2+60 bool[2,5,7,3] -> "
                                "u8a[2,5,7,3]*0.15+90"),
  });
}

// Each mode runs without options, with half-pixel centres and with aligned corners.
TEST(VpuMovementNetworksTest, ResizedImagesHaveRightNumbers) {
  std::vector<test::VpuLayer> layers;
  for (const auto mode : {ResizeMode::kNearest, ResizeMode::kBilinear}) {
    for (const bool isAligned : {false, true}) {
      for (const bool isCentred : {false, true}) {
        if (isAligned && isCentred) continue;
        const auto set = [=](ResizeLayer& layer) {
          layer.mode = mode, layer.alignCorners = isAligned, layer.halfPixelCenters = isCentred;
        };

        // A small image, and one that doesn't fit into the DSP's memory. The results have the same
        // scale as the operands, so kNearest only copies elements.
        const float steps = mode == ResizeMode::kNearest ? kExact : kOneStep;
        for (const char* extents : {"u8a[2,5,7,3]*0.1+9 -> u8a[2,11,6,3]*0.1+9",
                                    "u8a[1,150,201,64] -> u8a[1,60,401,64]"}) {
          layers.push_back(MakeVpuLayer<ResizeLayer>(extents, steps, set));
        }

        // The result has a single column, and another scale than the operand.
        layers.push_back(
            MakeVpuLayer<ResizeLayer>("u8a[1,4,9,2]*0.1+9 -> u8a[1,8,1,2]*0.15+40", kOneStep, set));
      }
    }
  }
  ExpectVpuRuns(layers);
}

// A RoiAlignLayer cuts boxes out of images, and brings them all to the same size.
TEST(VpuMovementNetworksTest, RoiAlignGivesRightNumbers) {
  // The coordinates of the boxes are divided by `ratio`. Each pixel of the result is computed from
  // `samples` x `samples` positions in the image.
  const auto set = [](float ratio, int32_t samples) {
    return [=](RoiAlignLayer& layer) {
      layer.heightRatio = layer.widthRatio = ratio;
      layer.samplingHeight = layer.samplingWidth = samples;
    };
  };
  // Three boxes, each with its left, top, right and bottom edge in eighths of a pixel. The second
  // constant tells which image of the batch each box is in.
  const std::string regions = " u16a[3,4]{0,0,120,200,40,16,300,90,33,7,35,9}*0.125 i32{0,0,1} ";
  ExpectVpuRuns({
      MakeVpuLayer<RoiAlignLayer>("u8a[2,9,12,5]*0.1+9" + regions + "-> u8a[3,3,4,5]*0.1+9",
                                  kOneStep, set(/*ratio=*/2, /*samples=*/2)),
      // A channel has 400 x 500 bytes, which is more than each of the DSP's two memory banks has.
      // So a tile has a single channel, which lies in both banks.
      MakeVpuLayer<RoiAlignLayer>("u8a[2,400,500,2]*0.1+9" + regions + "-> u8a[3,7,1,2]*0.13+20",
                                  kOneStep, set(/*ratio=*/1.5f, /*samples=*/3)),
      MakeVpuLayer<RoiAlignLayer>("u8a[2,50,40,5]*0.1+9" + regions + "-> u8a[3,7,1,5]*0.13+20",
                                  kOneStep, set(/*ratio=*/1.5f, /*samples=*/3)),
  });
}

TEST(VpuMovementNetworksTest, LayersInHalfPrecisionGiveRightNumbers) {
  ExpectVpuRuns(
      {
          MakeVpuLayer<TransposeLayer>("f16[5,100,301] i32{1,2,0} -> f16[100,301,5]", kExact),
          // This transposition doesn't change the order of the elements. But it can't become a
          // reshape, which the DSP doesn't have in half precision.
          MakeVpuLayer<TransposeLayer>("f16[1,4,1,8] i32{0,2,1,3} -> f16[1,1,4,8]", kExact),
          // The edges of the box, left, top, right and bottom, are 1, 2, 9 and 6. They are written
          // as the bits of Float16. Results may be off by two units in the last place.
          MakeVpuLayer<RoiAlignLayer>("f16[1,9,12,5] f16[1,4]{15360,16384,18560,17920} i32{0} -> "
                                      "f16[1,3,4,5]",
                                      /*steps=*/2,
                                      [](RoiAlignLayer& layer) {
                                        layer.heightRatio = layer.widthRatio = 1;
                                        layer.samplingHeight = layer.samplingWidth = 2;
                                      }),
      },
      compiler::TargetId::VPU_FPU);
}

}  // namespace
}  // namespace quiren::vpu
