#include <gmock/gmock.h>

#include "compiler/CompilerOptions.h"
#include "proprietary/backends/edma/EDMASupportChecker.h"
#include "tests/api/Surroundings.h"
#include "tests/support/LayerText.h"

namespace quiren::edma::V3_0 {
namespace {

using namespace qir;

// A machine with ZUNA 3.0. Only there, EDMA has its advanced features: it can move blocks of
// pixels, and compress and decompress images.
constexpr const char* kAdvanced = R"({"devices": {"ZUNA": {"version": 3000000}}})";

// Returns why EDMA doesn't support a layer, with each reason in a line, or "" if EDMA supports it.
// Some reasons begin with a C++ condition, such as "elemSize == 1", which is a part of the text.
// LayerText.h explains how `operands` are written. `parameters` are those of the layer, in their
// order.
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

// Most of these rules hold for nearly all kinds of layers. They are checked with a CastLayer, which
// converts between f32 and f16.
TEST(EDMASupport, ChecksTheOperandsOfEveryLayer) {
  // An extent, multiplied by the four bytes of an f32, must fit in 16 bits. 4 * 16,384 doesn't.
  EXPECT_EQ(GetReasons<CastLayer>("f32[1,2,16383,3] -> f16[1,2,16383,3]"), "");
  EXPECT_THAT(
      GetReasons<CastLayer>("f32[1,2,16384,3] -> f16[1,2,16384,3]"),
      testing::AllOf(testing::StartsWith("supported Dimensions (in bytes) of input tensor "),
                     testing::EndsWith(" should be in range [0, 65535]\n")));

  // Five dimensions, a dynamic batch, a constant input, and a type that EDMA can't convert.
  EXPECT_EQ(GetReasons<CastLayer>("f32[1,1,2,3,4] -> f16[1,1,2,3,4]"),
            "the rank of input tensor should be in range [0, 4]\n");
  EXPECT_THAT(GetReasons<CastLayer>("f32[?,2,3,4] -> f16[?,2,3,4]"),
              testing::HasSubstr("IsDynamic() Dynamic shape not supported."));
  EXPECT_EQ(GetReasons<CastLayer>("f32{1,2} -> f16[2]"),
            "hasNonConstant Do not support all inputs are constant.\n");
  EXPECT_EQ(
      GetReasons<CastLayer>("i8[2] -> f16[2]"),
      "CheckConversion(srcType, dstType) Unsupported data type conversion: Int8 -> Float16.\n");

  // EDMA runs RelayoutLayers, but only those that the compiler itself adds after this check. It
  // can't run a ReLULayer at all.
  EXPECT_EQ(GetReasons<RelayoutLayer>("f16[1,2,3,4] -> f16[1,2,3,4]"),
            "false RelayoutLayer should be inserted after compile stage\n");
  EXPECT_EQ(GetReasons<ReLULayer>("f16[1,2,3,4] -> f16[1,2,3,4]"), "unsupported operation\n");
}

// A SliceLayer copies a part of its input, and a StoreLayer copies each input to a part of its
// output.
TEST(EDMASupport, ChecksWhereSlicesAndStoresBegin) {
  // The second operand of a slice is where it begins in each dimension, the third one is its size.
  EXPECT_EQ(GetReasons<SliceLayer>("f16[4,8,3] i32{1,2,1} i32{2,4,2} -> f16[2,4,2]"), "");
  // This slice begins at row -2, and takes two images from image 1 on, although there are only two.
  // Besides, EDMA only slices single images.
  EXPECT_EQ(GetReasons<SliceLayer>("f16[2,8,3,1] i32{1,-2,1,0} i32{1,4,2,1} -> f16[2,4,2,1]"),
            "begin (-2)\n2 elements from 1 on, of 2\ninput batch (2)\noutput batch (2)\n");
  EXPECT_EQ(GetReasons<SliceLayer>("f16[4,8] i32[2] i32{2,4} -> f16[2,4]"),
            "begin must be constant\n");
  EXPECT_EQ(GetReasons<SliceLayer>("u8a[1,4] i32{0,0} i32{1,7} -> u8a[1,7]"),
            "7 elements from 0 on, of 4\n");
  EXPECT_EQ(GetReasons<SliceLayer>("u8a[1,4]*0.5 i32{0,0} i32{1,2} -> u8a[1,2]*0.25"),
            "a slice keeps its type and quantisation\n");

  // Each input of a StoreLayer needs an offset in the output, and factors: the steps in which its
  // rows and pixels are written. These must be 1, so that there are no gaps.
  using Offsets = std::vector<NNTesseract>;
  using Factors = std::vector<NNMultiplier>;
  const std::string operands = "f16[1,2,8,3]x2 -> f16[1,2,16,3]";
  EXPECT_EQ(GetReasons<StoreLayer>(operands, Offsets(2), Factors(2)), "");
  EXPECT_EQ(GetReasons<StoreLayer>(operands, Offsets(2), Factors{{}, {1, 2, 1}}),
            "pitchMultiplier == expectPitchMultiplier unsupported pitch multiplier\n");
  EXPECT_EQ(GetReasons<StoreLayer>(operands, Offsets(1), Factors(2)),
            "every input needs its place\n");
}

// Depth to space turns each pixel with four channels into a square of 2 x 2 pixels with one
// channel, and space to depth does the reverse. The last argument is the width of the square.
TEST(EDMASupport, MovesOnlyBlocksOfTwoByTwoPixels) {
  // This layer breaks several rules at once, and the machine has no ZUNA 3.0, which EDMA needs for
  // it.
  EXPECT_EQ(
      GetReasons<DepthToSpaceLayer>("f32[2,2,3,12] -> f32[2,6,9,1]", 3),
      "IsEDMA_3_0AdvancedFeatureSupported() DepthToSpace is not supported\nblock size (3)\n"
      "batch (2)\ninputShape.GetSizeOf(Index::C) == 4 && outputShape.GetSizeOf(Index::C) == 1 "
      "support 4c -> 1c only\n"
      "elemSize == 1 || elemSize == 2 support 8 or 16 bits only\n");

  // A row of the image with four channels must have at most 65,535 bytes. With 16-bit elements,
  // 8,191 pixels of 8 bytes fit.
  const test::Machine machine(kAdvanced);
  EXPECT_EQ(GetReasons<DepthToSpaceLayer>("f16[1,2,8191,4] -> f16[1,4,16382,1]", 2), "");
  EXPECT_EQ(GetReasons<DepthToSpaceLayer>("f16[1,2,8192,4] -> f16[1,4,16384,1]", 2),
            "rows of 65536 bytes are too long\n");
  EXPECT_EQ(GetReasons<SpaceToDepthLayer>("u8a[1,4,6,1] -> u8a[1,2,3,4]", 2), "");
  EXPECT_EQ(GetReasons<SpaceToDepthLayer>("u8a[4,6,1] -> u8a[1,2,3,4]", 2),
            "inputShape.IsNormalized() Input shape must be normalized to 4D\n");
}

// A frame is a compressed image. A raw image has the samples of a camera's sensor.
TEST(EDMASupport, ChecksCompressedFramesAndRawImages) {
  const std::string picture = "u8a[1,40,50,4] -> raw[9000]", frame = "raw[9000] -> u8a[1,40,50,3]";
  const Pitch pitch{128, 40, 4};  // the width, height and channels of the frame

  // An image must begin at a column of the frame that is a multiple of 32, which 48 isn't. Besides,
  // this machine has no ZUNA 3.0, which EDMA needs to compress images.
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

  // A pixel has two 10-bit samples in one row of the sensor, and two in the next. So the layer's
  // 4 rows of 16 pixels take 40 bytes of each of 8 rows. Since they begin at column 4 and row 2,
  // the sensor's image must have rows of 10 + 40 bytes, and 4 + 8 rows.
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
  // One pixel is 20 bits, so the part wouldn't begin with a whole byte: 20 % 8 is 4.
  EXPECT_EQ(check({50, 12, 1}, {1, 2}), "bayer offset % 8 (4)\n");
  // 8,192 pixels of four 16-bit channels.
  EXPECT_EQ(
      GetReasons<RGBToBayerLayer>("f16[1,1,8192,4] -> raw[1,2,16384,1]", RGBToBayerMode::kBayer12,
                                  Pitch{8192, 1, 4}, Pitch{24576, 2, 1}, NNSize{}),
      "rows of 65536 bytes are too long\n");
}

}  // namespace
}  // namespace quiren::edma::V3_0
