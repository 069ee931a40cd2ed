#include <gmock/gmock.h>

#include "compiler/CompilerOptions.h"
#include "proprietary/backends/edma/EDMASupportChecker.h"
#include "tests/api/Surroundings.h"
#include "tests/support/LayerText.h"

namespace quiren::edma::V3_0 {
namespace {

using namespace qir;

constexpr const char* kAdvanced = R"({"devices": {"ZUNA": {"version": 3000000}}})";

// Returns the reasons against a layer, each in a line.
template <typename T>
std::string GetReasons(const std::string& operands, auto... parameters) {
  Context context;
  Graph& graph = *context.GetModule().AddGraph();
  GraphBuilder builder(graph);
  T& layer = *test::MakeLayer<T>(builder, operands);
  if constexpr (sizeof...(parameters) != 0) GetParameters(layer) = std::tuple(parameters...);
  const CompilerOptions options;
  EDMASupportChecker checker(options, graph);
  checker.VisitGraph();
  std::string text = checker.GetMessages().at(0);
  EXPECT_EQ(checker.GetVerdicts().at(0), text.empty());
  const std::string prefix = " ├ EDMA: ";
  for (size_t i; (i = text.find(prefix)) != std::string::npos;) text.erase(i, prefix.size());
  return text;
}

TEST(EDMASupport, ChecksTheOperandsOfEveryLayer) {
  EXPECT_EQ(GetReasons<CastLayer>("f32[1,2,16383,3] -> f16[1,2,16383,3]"), "");
  EXPECT_THAT(
      GetReasons<CastLayer>("f32[1,2,16384,3] -> f16[1,2,16384,3]"),
      testing::AllOf(testing::StartsWith("supported Dimensions (in bytes) of input tensor "),
                     testing::EndsWith(" should be in range [0, 65535]\n")));
  EXPECT_EQ(GetReasons<CastLayer>("f32[1,1,2,3,4] -> f16[1,1,2,3,4]"),
            "the rank of input tensor should be in range [0, 4]\n");
  EXPECT_THAT(GetReasons<CastLayer>("f32[?,2,3,4] -> f16[?,2,3,4]"),
              testing::HasSubstr("IsDynamic() Dynamic shape not supported."));
  EXPECT_EQ(GetReasons<CastLayer>("f32{1,2} -> f16[2]"),
            "hasNonConstant Do not support all inputs are constant.\n");
  EXPECT_EQ(
      GetReasons<CastLayer>("i8[2] -> f16[2]"),
      "CheckConversion(srcType, dstType) Unsupported data type conversion: Int8 -> Float16.\n");
  EXPECT_EQ(GetReasons<RelayoutLayer>("f16[1,2,3,4] -> f16[1,2,3,4]"),
            "false RelayoutLayer should be inserted after compile stage\n");
  EXPECT_EQ(GetReasons<ReLULayer>("f16[1,2,3,4] -> f16[1,2,3,4]"), "unsupported operation\n");
}

TEST(EDMASupport, ChecksWhereSlicesAndStoresBegin) {
  EXPECT_EQ(GetReasons<SliceLayer>("f16[4,8,3] i32{1,2,1} i32{2,4,2} -> f16[2,4,2]"), "");
  EXPECT_EQ(GetReasons<SliceLayer>("f16[2,8,3,1] i32{1,-2,1,0} i32{1,4,2,1} -> f16[2,4,2,1]"),
            "begin (-2)\n2 elements from 1 on, of 2\ninput batch (2)\noutput batch (2)\n");
  EXPECT_EQ(GetReasons<SliceLayer>("f16[4,8] i32[2] i32{2,4} -> f16[2,4]"),
            "begin must be constant\n");
  EXPECT_EQ(GetReasons<SliceLayer>("u8a[1,4] i32{0,0} i32{1,7} -> u8a[1,7]"),
            "7 elements from 0 on, of 4\n");
  EXPECT_EQ(GetReasons<SliceLayer>("u8a[1,4]*0.5 i32{0,0} i32{1,2} -> u8a[1,2]*0.25"),
            "a slice keeps its type and quantisation\n");

  using Offsets = std::vector<NNTesseract>;
  using Factors = std::vector<NNMultiplier>;
  const std::string operands = "f16[1,2,8,3]x2 -> f16[1,2,16,3]";
  EXPECT_EQ(GetReasons<StoreLayer>(operands, Offsets(2), Factors(2)), "");
  EXPECT_EQ(GetReasons<StoreLayer>(operands, Offsets(2), Factors{{}, {1, 2, 1}}),
            "pitchMultiplier == expectPitchMultiplier unsupported pitch multiplier\n");
  EXPECT_EQ(GetReasons<StoreLayer>(operands, Offsets(1), Factors(2)),
            "every input needs its place\n");
}

TEST(EDMASupport, MovesOnlyBlocksOfTwoByTwoPixels) {
  EXPECT_EQ(
      GetReasons<DepthToSpaceLayer>("f32[2,2,3,12] -> f32[2,6,9,1]", 3),
      "IsEDMA_3_0AdvancedFeatureSupported() DepthToSpace is not supported\nblock size (3)\n"
      "batch (2)\ninputShape.GetSizeOf(Index::C) == 4 && outputShape.GetSizeOf(Index::C) == 1 "
      "support 4c -> 1c only\n"
      "elemSize == 1 || elemSize == 2 support 8 or 16 bits only\n");
  const test::Machine machine(kAdvanced);
  EXPECT_EQ(GetReasons<DepthToSpaceLayer>("f16[1,2,8191,4] -> f16[1,4,16382,1]", 2), "");
  EXPECT_EQ(GetReasons<DepthToSpaceLayer>("f16[1,2,8192,4] -> f16[1,4,16384,1]", 2),
            "rows of 65536 bytes are too long\n");
  EXPECT_EQ(GetReasons<SpaceToDepthLayer>("u8a[1,4,6,1] -> u8a[1,2,3,4]", 2), "");
  EXPECT_EQ(GetReasons<SpaceToDepthLayer>("u8a[4,6,1] -> u8a[1,2,3,4]", 2),
            "inputShape.IsNormalized() Input shape must be normalized to 4D\n");
}

TEST(EDMASupport, ChecksCompressedFramesAndRawImages) {
  const std::string picture = "u8a[1,40,50,4] -> raw[9000]", frame = "raw[9000] -> u8a[1,40,50,3]";
  const Pitch pitch{128, 40, 4};
  EXPECT_EQ(GetReasons<AfbcCompressLayer>(picture, AfbcCompressMode::kRGBA, pitch, NNSize{48, 0}),
            "IsEDMA_3_0AdvancedFeatureSupported() AFBC compress is not supported\n"
            "qir.GetOffset().width % 32 == 0 Invalid offset (W:48, H:0)\n");
  const test::Machine machine(kAdvanced);
  EXPECT_EQ(GetReasons<AfbcCompressLayer>(picture, AfbcCompressMode::kRGBA, pitch, NNSize{64, 0}),
            "");
  EXPECT_EQ(GetReasons<AfbcCompressLayer>(picture, AfbcCompressMode::kRGB, pitch, NNSize{}),
            "qir.GetMode() == qir::AfbcCompressLayer::Mode::RGBA2ZFBC "
            "Compress mode RGB2ZFBC is not supported\n");
  EXPECT_EQ(GetReasons<AfbcDecompressLayer>(frame, AfbcDecompressMode::kRGB, pitch, NNSize{}), "");
  EXPECT_EQ(GetReasons<AfbcDecompressLayer>("raw[9000] -> u8a[2,40,50,3]", AfbcDecompressMode::kRGB,
                                            pitch, NNSize{}),
            "batch (2)\n");

  // 16 pixels take 40 bytes of 10-bit samples.
  const std::string raw = "raw[1,8,32,1] -> f16[1,4,16,4]";
  const auto check = [&](const Pitch& bayer, const NNSize& offset) {
    return GetReasons<BayerToRGBLayer>(raw, BayerToRGBMode::kBayer10, bayer, Pitch{20, 6, 4},
                                       offset);
  };
  EXPECT_EQ(check({50, 12, 1}, {4, 2}), "");
  constexpr char kInvalid[] =
      "((bayerSizeW + bayerOffsetW) / kBitsPerByte) <= qir.GetInputPitch().GetWidthPitch() "
      "Invalid bayer pitch\n";
  EXPECT_EQ(check({49, 12, 1}, {4, 2}), kInvalid);
  EXPECT_EQ(check({50, 11, 1}, {4, 2}), kInvalid);
  EXPECT_EQ(check({50, 12, 1}, {1, 2}), "bayer offset % 8 (4)\n");
  EXPECT_EQ(
      GetReasons<RGBToBayerLayer>("f16[1,1,8192,4] -> raw[1,2,16384,1]", RGBToBayerMode::kBayer12,
                                  Pitch{8192, 1, 4}, Pitch{24576, 2, 1}, NNSize{}),
      "rows of 65536 bytes are too long\n");
}

}  // namespace
}  // namespace quiren::edma::V3_0
