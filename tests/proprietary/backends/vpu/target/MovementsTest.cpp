#include "tests/support/VpuNetwork.h"

// Networks of one layer that moves, resizes, selects or compares numbers.

namespace quiren::vpu {
namespace {

using namespace qir;
using test::ExpectVpuRuns;
using test::MakeVpuLayer;

TEST(VpuMovementNetworksTest, SlicesAndSplitsGiveRightNumbers) {
  const auto axis = [](uint32_t value) {
    return [=](SplitLayer& layer) { layer.axis = value, layer.equalSize = true; };
  };
  ExpectVpuRuns({
      MakeVpuLayer<SliceLayer>("u8a[2,5,7,3]*0.1+9 i32{1,0,2,1} i32{1,5,4,2} -> u8a[1,5,4,2]*0.1+9",
                               0),
      MakeVpuLayer<SliceLayer>("u8a[300,700] i32{100,3} i32{200,690} -> u8a[200,690]", 0),
      MakeVpuLayer<StridedSliceLayer>("u8a[9,12] i32{4,1} i32{-2,5} -> u8a[3,3]", 0),
      MakeVpuLayer<SplitLayer>("u8a[2,12,7,3]*0.1+9 -> u8a[2,2,7,3]*0.1+9x6", 0, axis(1)),
      MakeVpuLayer<SplitLayer>("u8a[4,300] -> u8a[4,100]x3", 0, axis(1)),
      MakeVpuLayer<SplitLayer>("u8a[4,3,1,2] -> u8a[2,3,1,2]x2", 0, axis(0)),
  });
}

TEST(VpuMovementNetworksTest, RearrangedTensorsHaveRightNumbers) {
  const auto block = [](auto& layer) { layer.blockSize = 3; };
  const auto axis = [](uint32_t value) { return [=](auto& layer) { layer.axis = value; }; };
  ExpectVpuRuns({
      MakeVpuLayer<TransposeLayer>("u8a[2,5,7,3]*0.1+9 i32{3,0,2,1} -> u8a[3,2,7,5]*0.1+9", 0),
      MakeVpuLayer<TransposeLayer>("u8a[5,100,301] i32{0,2,1} -> u8a[5,301,100]", 0),
      MakeVpuLayer<TileLayer>("u8a[2,5,7,3]*0.1+9 i32{1,2,1,4} -> u8a[2,10,7,12]*0.1+9", 0),
      MakeVpuLayer<TileLayer>("u8a[5,100,301] i32{2,1,1} -> u8a[10,100,301]", 0),
      MakeVpuLayer<SpaceToBatchLayer>(
          "u8a[2,5,7,3]*0.1+9 i32{2,3} i32[2,2]{1,0,0,2} -> u8a[12,3,3,3]*0.1+9", 0),
      // Not even the channels of one block fit.
      MakeVpuLayer<SpaceToBatchLayer>(
          "u8a[1,4,4,60000] i32{2,2} i32[2,2]{0,0,0,0} -> u8a[4,2,2,60000]", 0),
      MakeVpuLayer<SpaceToDepthLayer>("u8a[2,6,9,5] -> u8a[2,2,3,45]", 0, block),
      MakeVpuLayer<DepthToSpaceLayer>("u8a[2,2,3,45] -> u8a[2,6,9,5]", 0, block),
      MakeVpuLayer<PackLayer>("u8a[5,7]*0.1+9x3 -> u8a[5,3,7]*0.1+9", 0, axis(1)),
      MakeVpuLayer<GatherLayer>("u8a[5,7,3]*0.1+9 i32{6,0,0,2} -> u8a[5,4,3]*0.1+9", 0, axis(1)),
      MakeVpuLayer<FillLayer>("i32{2,5,7} u8a[1] -> u8a[2,5,7]", 0),
  });
}

TEST(VpuMovementNetworksTest, ReductionsAndTopKGiveRightNumbers) {
  ExpectVpuRuns({
      MakeVpuLayer<ReduceMaxLayer>("u8a[2,5,7,3]*0.1+9 i32{1,-1} -> u8a[2,7]*0.1+9", 0),
      MakeVpuLayer<ReduceAnyLayer>("bool[2,5,7,3] i32{1,-1} -> bool[2,7]", 0),
      // The result has another scale than the input, so the passes add a conversion behind the
      // layer.
      MakeVpuLayer<ReduceMinLayer>("u8a[3,400,301]*0.1+9 i32{1} -> u8a[3,301]*0.2"),
      MakeVpuLayer<TopKLayer>("u8a[2,5,30]*0.1+9 i32[]{4} -> u8a[2,5,4]*0.1+9 i32[2,5,4]", 0),
      MakeVpuLayer<TopKLayer>("u8a[1,8400,10] i32[]{1} -> u8a[1,8400,1] i32[1,8400,1]", 0),
  });
}

TEST(VpuMovementNetworksTest, PReluAndSelectGiveRightNumbers) {
  ExpectVpuRuns({
      MakeVpuLayer<PReluLayer>("u8a[2,5,7,3]*0.1+99 u8a{0,130,255}*0.01+60 -> u8a[2,5,7,3]*0.1+99"),
      MakeVpuLayer<PReluLayer>("u8a[2,5,7]*0.1+99 u8a{200}*0.01+60 -> u8a[2,5,7]*0.07+50"),
      MakeVpuLayer<SelectLayer>("u8a[2,5,7,3]*0.1+99 u8a[2,5,7,3]*0.2+60 bool[2,5,7,3] -> "
                                "u8a[2,5,7,3]*0.15+90"),
  });
}

TEST(VpuMovementNetworksTest, ResizedImagesHaveRightNumbers) {
  std::vector<test::VpuLayer> layers;
  for (const auto mode : {ResizeMode::kNearest, ResizeMode::kBilinear}) {
    for (const bool isAligned : {false, true}) {
      for (const bool isCentred : {false, true}) {
        if (isAligned && isCentred) continue;
        const auto set = [=](ResizeLayer& layer) {
          layer.mode = mode, layer.alignCorners = isAligned, layer.halfPixelCenters = isCentred;
        };
        const float steps = mode == ResizeMode::kNearest ? 0 : 1;
        for (const char* extents : {"u8a[2,5,7,3]*0.1+9 -> u8a[2,11,6,3]*0.1+9",
                                    "u8a[1,150,201,64] -> u8a[1,60,401,64]"}) {
          layers.push_back(MakeVpuLayer<ResizeLayer>(extents, steps, set));
        }
        layers.push_back(
            MakeVpuLayer<ResizeLayer>("u8a[1,4,9,2]*0.1+9 -> u8a[1,8,1,2]*0.15+40", 1, set));
      }
    }
  }
  ExpectVpuRuns(layers);
}

TEST(VpuMovementNetworksTest, RoiAlignGivesRightNumbers) {
  const auto set = [](float ratio, int32_t samples) {
    return [=](RoiAlignLayer& layer) {
      layer.heightRatio = layer.widthRatio = ratio;
      layer.samplingHeight = layer.samplingWidth = samples;
    };
  };
  // Three boxes, each with its left, top, right and bottom edge in eighths of a pixel.
  const std::string regions = " u16a[3,4]{0,0,120,200,40,16,300,90,33,7,35,9}*0.125 i32{0,0,1} ";
  ExpectVpuRuns({
      MakeVpuLayer<RoiAlignLayer>("u8a[2,9,12,5]*0.1+9" + regions + "-> u8a[3,3,4,5]*0.1+9", 1,
                                  set(2, 2)),
      // A tile has a single channel, which lies in both banks.
      MakeVpuLayer<RoiAlignLayer>("u8a[2,400,500,2]*0.1+9" + regions + "-> u8a[3,7,1,2]*0.13+20", 1,
                                  set(1.5f, 3)),
      MakeVpuLayer<RoiAlignLayer>("u8a[2,50,40,5]*0.1+9" + regions + "-> u8a[3,7,1,5]*0.13+20", 1,
                                  set(1.5f, 3)),
  });
}

TEST(VpuMovementNetworksTest, LayersInHalfPrecisionGiveRightNumbers) {
  ExpectVpuRuns(
      {
          MakeVpuLayer<TransposeLayer>("f16[5,100,301] i32{1,2,0} -> f16[100,301,5]", 0),
          // This transposition doesn't change the order of the elements. But it can't become a
          // reshape, which the DSP doesn't have in half precision.
          MakeVpuLayer<TransposeLayer>("f16[1,4,1,8] i32{0,2,1,3} -> f16[1,1,4,8]", 0),
          // The edges of the box, left, top, right and bottom, are 1, 2, 9 and 6.
          MakeVpuLayer<RoiAlignLayer>("f16[1,9,12,5] f16[1,4]{15360,16384,18560,17920} i32{0} -> "
                                      "f16[1,3,4,5]",
                                      2,
                                      [](RoiAlignLayer& layer) {
                                        layer.heightRatio = layer.widthRatio = 1;
                                        layer.samplingHeight = layer.samplingWidth = 2;
                                      }),
      },
      compiler::TargetId::VPU_FPU);
}

}  // namespace
}  // namespace quiren::vpu
