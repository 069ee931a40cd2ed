#include <gmock/gmock.h>

#include <cmath>

#include "qir/LayerQueries.h"
#include "tests/support/VpuReasons.h"

namespace quiren::vpu {
namespace {

using namespace qir;
using compiler::TargetId;
using test::GetVpuReasons;

// Reasons that several kinds of layers share: an operand and a result differ in their scale or zero
// point, or an operand isn't constant.
constexpr char kNoRequant[] =
    "VerifyNoRequant(*qir.GetInput(), qir) input and output should have same zero-point and "
    "scale\n";
constexpr char kConstant[] = "This tensor should be constant\n";

TEST(VpuRulesTest, ReasonsAgainstAnyLayer) {
  // An extent can be at most 65535, and a ReLU can have at most four axes.
  EXPECT_EQ(GetVpuReasons<ReLULayer>("u8a[1,65535] -> u8a[1,65535]"), "");
  EXPECT_EQ(GetVpuReasons<ReLULayer>("u8a[] -> u8a[]"), "");
  EXPECT_EQ(GetVpuReasons<ReLULayer>("u8a[1,65536] -> u8a[1,65536]"),
            "unsupported dimension size for ReLULayer\n");
  EXPECT_EQ(GetVpuReasons<ReLULayer>("f32[1,1,1,?,9] -> f32[1,1,1,?,9]"),
            "VerifyNoDynamicShape(qir) Dynamic shape not supported.\nunsupported data rank\n");
  EXPECT_EQ(GetVpuReasons<ReLULayer>("u8a{1} -> u8a[1]"),
            "Do not support all inputs as constant\n");
  EXPECT_EQ(GetVpuReasons<ReLULayer>("u8a[1]*0 -> u8a[1]*0"),
            "Scale or zero point is impossible\n");
  // Only filters may have a scale for each channel.
  const float scales[] = {1, 2};
  EXPECT_EQ(GetVpuReasons<ElementWiseAddLayer>(
                "i8s[3,2] i8s{1,2} -> i8a[3,2]",
                [&](ElementWiseAddLayer& layer) { layer.GetInput(1)->shape.quant = {scales, 0}; }),
            "Scale or zero point is impossible\n");
  // There is no command for a ClipLayer, whatever its extents are.
  EXPECT_EQ(GetVpuReasons<ClipLayer>("u8a[1,1,1,?,9] -> u8a[1]"), "unsupported operation\n");

  // A SquareLayer can have more than four axes. From the fourth one on, their extents are
  // multiplied, and the product can be at most 65535: 100 * 700 is more, but 100 * 600 isn't.
  EXPECT_EQ(GetVpuReasons<SquareLayer>("f32[2,3,4,100,700] -> f32[2,3,4,100,700]"),
            "unsupported normalized dimension size for SquareLayer\n");
  EXPECT_EQ(GetVpuReasons<SquareLayer>("f32[2,3,4,100,600] -> u8a[2,3,4,100,600]"),
            "unsupported data type: Float32\n");
}

TEST(VpuRulesTest, ReasonsAgainstActivations) {
  EXPECT_EQ(GetVpuReasons<ReLU6Layer>("u8a[4]*0.5 -> u8a[4]"), kNoRequant);
  EXPECT_EQ(GetVpuReasons<ReLU6Layer>("f32[4] -> f32[4]"),
            "unsupported data type: Float32\nunsupported data type: Float32\n");

  // The DSP always gives the result of a sigmoid the scale 1 / 256. The zero point is 0 for UInt8,
  // and -128 for Int8. For a tanh, the scale is 1 / 128, and the zero point of UInt8 is 128.
  EXPECT_EQ(GetVpuReasons<SigmoidLayer>("u8a[4]*0.1 -> u8a[4]*0.00390625"), "");
  EXPECT_EQ(GetVpuReasons<SigmoidLayer>("u8a[4]*0.1 -> u8a[4]*0.004+128"),
            "output scale (0.004)\noutput zeropoint (128)\n");
  EXPECT_EQ(GetVpuReasons<SigmoidLayer>("u8a[4]*0.1 -> i8a[4]*0.00390625+0"),
            "output zeropoint (0)\n");
  EXPECT_EQ(GetVpuReasons<SigmoidLayer>("f32[4] -> u8a[4]*0.00390625"),
            "unsupported data type: Float32\n");
  EXPECT_EQ(GetVpuReasons<TanhLayer>("u8a[4]*0.1 -> u8a[4]*0.0078125+128"), "");

  // The second operand is alpha, the factor for negative elements. It must be a constant with a
  // single element, or with one for each of the 8 channels. The scale of the result must be above
  // 0.5 * 0.5.
  EXPECT_EQ(GetVpuReasons<PReluLayer>("u8a[2,8]*0.5 u8a[2,8]*0.5 -> u8a[2,8]*0.25"),
            "qir::isa<qir::Constant>(alpha) alpha should be a constant tensor.\n"
            "alpha->GetSize() == alpha->GetShape().GetSizeOfLastDim() the size of alpha should be "
            "equal to its channel size.\n"
            "inputScale * alphaScale < outputScale inputScale * alphaScale need to be smaller than "
            "outputScale.\n");
}

TEST(VpuRulesTest, ReasonsAgainstSoftMax) {
  const auto setAxis = [](uint32_t value, float beta = 1) {
    return [=](SoftMaxLayer& layer) { layer.axis = value, layer.beta = beta; };
  };
  const std::string image = "u8a[1,4,4,8]*0.1 -> u8a[1,4,4,8]*0.00390625";
  EXPECT_EQ(GetVpuReasons<SoftMaxLayer>(image, setAxis(0)),
            "axis != 0 SoftMax cannot support axis for batch dimension.\n");
  EXPECT_EQ(GetVpuReasons<SoftMaxLayer>(image, setAxis(4)),
            "axis < qir.GetShape().GetRank() SoftMax axis should be smaller than rank.\n");
  EXPECT_EQ(GetVpuReasons<SoftMaxLayer>(image, setAxis(1, /*beta=*/0)),
            "beta > 0.0f SoftMax beta must be positive.\n");
  // The DSP multiplies by beta * 0.1, with 26 bits behind the point. This factor is too small for
  // that.
  EXPECT_EQ(GetVpuReasons<SoftMaxLayer>(image, setAxis(1, /*beta=*/1e-8f)),
            "inputBetaMultiplier > 1 Softmax failed quantization.\n");

  // The scale of the result must be exactly 1 / 256 = 0.00390625.
  EXPECT_EQ(GetVpuReasons<SoftMaxLayer>("u8a[4] -> u8a[4]*0.0039", setAxis(0)),
            "output scale (0.0039)\n");
  // An Int8 result needs the zero point -128, which a symmetric type can't have.
  EXPECT_EQ(GetVpuReasons<SoftMaxLayer>("i8s[4] -> i8s[4]*0.00390625", setAxis(0)),
            "unsupported data type: Int8-Symmetric\n");
  EXPECT_EQ(GetVpuReasons<SoftMaxLayer>("f16[2,4,4] -> f16[2,4,4]", setAxis(1), TargetId::VPU_FPU),
            "2 == qir.GetShape().GetRank() || 4 == qir.GetShape().GetRank() SoftMax only support "
            "2D or 4D tensor\n");
}

TEST(VpuRulesTest, ReasonsAgainstConversions) {
  // A cast copies the stored numbers, but the DSP would read those of Int8 as UInt8.
  EXPECT_EQ(GetVpuReasons<CastLayer>("i8a[4] -> i32[4]"),
            "unsupported data type: Int8-Asymmetric\n");
  // Quantisation needs a DSP with an FPU, VPU_FPU.
  EXPECT_EQ(GetVpuReasons<QuantizeLayer>("f16[?] -> u8a[?]"),
            "false VPU does not support Quantize on this platform\n");
  EXPECT_EQ(GetVpuReasons<QuantizeLayer>("f16[4] -> u8a[2,2]", {}, TargetId::VPU_FPU),
            "input4D.GetDimensions() == output4D.GetDimensions() Input dimensions and output "
            "dimensions are different!\n");
  // Int8 can only be converted to UInt8. Data with 16 bits can't be converted at all.
  EXPECT_EQ(GetVpuReasons<RequantizeLayer>("i8a[4] -> i8s[4]"),
            "unsupported data type: Int8-Symmetric\n");
  EXPECT_EQ(GetVpuReasons<RequantizeLayer>("i16s[4] -> u8a[4]"),
            "unsupported data type: Int16-Symmetric\n");
}

TEST(VpuRulesTest, ReasonsAgainstDequantize) {
  EXPECT_EQ(GetVpuReasons<DequantizeLayer>("u8a[4] -> f16[4]"),
            "false VPU does not support Dequantize on this platform\n");
  EXPECT_EQ(GetVpuReasons<DequantizeLayer>("u8a[4] -> f16[4]", {}, TargetId::VPU_FPU), "");
  EXPECT_EQ(GetVpuReasons<DequantizeLayer>("u8a[4] -> f32[4]", {}, TargetId::VPU_FPU),
            "unsupported data type: Float32\n");
}

TEST(VpuRulesTest, ReasonsAgainstConvolutions) {
  const auto setStride = [](NNSize stride, NNSize dilation) {
    return [=](Conv2DLayer& layer) { layer.stride = stride, layer.dilationRate = dilation; };
  };
  const std::string in = "u8a[1,40,40,4] ";
  const std::string out = " -> u8a[1,40,40,2]";
  const std::string bias = " i32{1,2}";
  // Returns a constant filter for 4 channels, full of zeros.
  const auto makeFilter = [](uint32_t height, uint32_t width) {
    std::string values = "0";
    for (uint32_t i = 1; i < 2 * height * width * 4; ++i) values += ",0";
    return fmt::format("u8a[2,{},{},4]{{{}}}", height, width, values);
  };

  // Without dilation, the width and height of the filter can be at most 16, and the stride can't
  // be 3.
  EXPECT_EQ(
      GetVpuReasons<Conv2DLayer>(in + makeFilter(1, 17) + bias + out, setStride({3, 3}, {1, 1})),
      "stride.width == 1 || stride.width == 2 || stride.width == 4 stride should be 1 or 2 "
      "or 4\nfilter width (17)\n");
  // With dilation, the width and height can be at most 8, and the dilation at most 36.
  EXPECT_EQ(
      GetVpuReasons<Conv2DLayer>(in + makeFilter(9, 9) + bias + out, setStride({3, 2}, {37, 2})),
      "stride.width == stride.height invalid stride\nfilter width (9)\nfilter height (9)\n"
      "dilation.width == dilation.height invalid dilation rate\ndilation width (37)\n");
  // Filter and bias must be constant.
  EXPECT_EQ(GetVpuReasons<Conv2DLayer>(in + "u8a[2,3,3,4] i32[2]" + out, setStride({1, 1}, {1, 1})),
            "!qir.HasDynamicWeight() Unsupport dynamic weight for Conv2D.\n"
            "qir.GetConstBias() bias should be constant\n");
  EXPECT_EQ(GetVpuReasons<Conv2DLayer>("f32[1,40,4] " + makeFilter(3, 3) + bias + " -> u8a[1,40,2]",
                                       setStride({1, 1}, {1, 1})),
            "unsupported data type: Float32\n"
            "qir.GetInput()->GetShape().GetRank() == 4 Input rank must be 4D.\n"
            "qir.GetResult(0)->GetShape().GetRank() == 4 Output rank must be 4D.\n");

  // A fully connected layer in half precision needs a bias in half precision.
  EXPECT_EQ(GetVpuReasons<FullyConnectedLayer>("f16[1,2] f16[1,2]{0,0} f32{0} -> f16[1,1]", {},
                                               TargetId::VPU_FPU),
            "bias should have the type of the input\n");
}

TEST(VpuRulesTest, ReasonsAgainstBoxes) {
  // There can be at most 128 boxes, 100 classes with four coordinates each, and 64 images. All
  // coordinates must have the scale 0.125.
  EXPECT_EQ(GetVpuReasons<BboxTransformLayer>(
                "u16a[129,4]*0.125 u8a[129,404] i32[129] u16a[65,2] -> u16a[129,404]*0.125"),
            "ROI number (129)\nclass number (101)\n"
            "imageDimsShape.GetSizeOf(0) <= MAX_BATCH_SIZE ImageDims dimension 0 (number of batch) "
            "should be smaller than 64\nimageDims scale (1)\n");

  // Each number is allowed, but together they need too much memory.
  EXPECT_EQ(GetVpuReasons<BboxTransformLayer>("u16a[128,4]*0.125 u8a[128,400]*0.1 i32[128] "
                                              "u16a[1,2]*0.125 -> u16a[128,400]*0.125"),
            "BboxTransform: TileSetup fails.\n");

  EXPECT_EQ(GetVpuReasons<BoxNmsLimitLayer>("u8a[4,2]*0.5 u16a[4,8]*0.125 i32[4] -> "
                                            "u8a[4] u16a[4,4]*0.125 i32[4] i32[4]"),
            "inScoreShape.GetScale() == qir.GetResult(0)->GetShape().GetScale() Input scale must "
            "be same as output scale.\n");

  // The DSP writes the numbers of classes as integers of 32 bits. It passes on those of images.
  EXPECT_EQ(GetVpuReasons<BoxNmsLimitLayer>("u8a[4,2] u16a[4,8]*0.125 f16[4] -> "
                                            "u8a[4] u16a[4,4]*0.125 f32[4] f32[4]"),
            "unsupported data type: Float16\nunsupported data type: Float32\n"
            "unsupported data type: Float32\n");
  EXPECT_EQ(GetVpuReasons<BoxNmsLimitLayer>("u8a[4,2] u16a[4,8]*0.125 f32[4] -> "
                                            "u8a[4] u16a[4,4]*0.125 i32s[4] f32[4]"),
            "");
  // Key points have the axes of the box, of their kind and of their coordinates, but no fourth one.
  EXPECT_EQ(GetVpuReasons<HeatmapMaxKeyLayer>("u8a[2,8,8,3] u16a[2,4]*0.125 -> "
                                              "u8a[2,3] u16a[2,3,2,1]*0.125"),
            "keypoint rank (4)\n");
  // If the heat maps are in half precision, so must be the boxes and the key points.
  EXPECT_EQ(GetVpuReasons<HeatmapMaxKeyLayer>("f16[2,8,8,3] f32[2,4] -> f16[2,3] f32[2,3,2]", {},
                                              TargetId::VPU_FPU),
            "unsupported data type: Float32\n");
  EXPECT_EQ(GetVpuReasons<HeatmapMaxKeyLayer>("f16[2,8,8,3] u16a[2,4] -> f16[2,3] u16a[2,3,2]", {},
                                              TargetId::VPU_FPU),
            "unsupported data type: UInt16-Asymmetric\n");
}

// The layer gets scores for 4 regions and 2 classes. Each score needs a box with four coordinates,
// so there must be 2 * 4 coordinates for each region. The scores of the selected boxes are a list.
TEST(VpuRulesTest, EachScoreNeedsABox) {
  const auto getReasons = [](const std::string& boxes, int32_t kernel,
                             const std::string& selectedScores = "u8a[4]") {
    return GetVpuReasons<BoxNmsLimitLayer>(
        "u8a[4,2]*0.5 " + boxes + "*0.125 i32[4] -> " + selectedScores +
            "*0.5 u16a[4,4]*0.125 i32[4] i32[4]",
        [=](BoxNmsLimitLayer& layer) { layer.kernelKind = kernel; });
  };
  EXPECT_EQ(getReasons("u16a[4,8]", /*kernel=*/2), "");
  // The highest number of a kernel is 2.
  EXPECT_EQ(getReasons("u16a[4,4]", /*kernel=*/3),
            "soft-NMS kernel (3)\nthere should be a box for each score\n");
  for (const char* selectedScores : {"u8a[1,4]", "u8a[]"}) {
    EXPECT_EQ(getReasons("u16a[4,8]", /*kernel=*/2, selectedScores),
              "there should be a box for each score\n");
  }
}

// Boxes and key points must be in eighths of a pixel: with the scale 0.125, and the zero point 0.
TEST(VpuRulesTest, ReasonsAgainstHeatmaps) {
  EXPECT_EQ(GetVpuReasons<HeatmapMaxKeyLayer>(
                "u8a[1,4,4,2]*0.5 u16a[1,4]*0.25 -> u8a[1,2]*0.5 u16a[1,2,2]*0.125+1"),
            "boxes scale (0.25)\nkeypoint zeropoint (1)\n");
}

// The command has one zero point for all weights, and one factor for all sums of products. So all
// weights must have the same zero point and scale. A bias needs the scale of the input times that
// of the weights: 0.0078125 * 0.5 = 0.00390625.
TEST(VpuRulesTest, ReasonsAgainstLstm) {
  const auto getReasons = [](const std::string& lastWeights, const std::string& lastBias) {
    const std::string state = "i16s[1,8]*0.00048828125", output = "u8a[1,8]*0.0078125+128";
    return GetVpuReasons<QLSTMLayer>("u8a[1,4]*0.0078125+128 u8a[8,4]*0.5+9x4 u8a[8,8]*0.5+9x3 " +
                                     lastWeights + " i32s[8]*0.00390625x3 " + lastBias + " " +
                                     state + " " + output + " -> " + state + " " + output);
  };
  EXPECT_EQ(getReasons("u8a[8,8]*0.5+9", "i32s[8]*0.00390625"), "");
  EXPECT_EQ(getReasons("u8a[8,8]*0.5+8", "i32s[8]*0.25"),
            "weights should have the same zero-point and scale\n"
            "bias scale (0.25) should be 0.00390625\n");
  EXPECT_EQ(getReasons("u8a[8,7]*0.5+9", "i32s[8]*0.00390625"),
            "extents of the operands don't fit each other\n");
}

// A QLSTMV2Layer has many optional operands. Here, it has only those that every such layer needs,
// and those of the input gate.
TEST(VpuRulesTest, ReasonsAgainstFullLstm) {
  const auto getReasons = [](const std::string& input, const std::string& output, float gateScale,
                             bool keepsStates) {
    const std::string state = "i16s[1,8]*0.00048828125", other = "i8a[1,8]*0.0078125";
    return GetVpuReasons<QLSTMV2Layer>(
        input + "*0.5 i8s[8,4]*0.5x4 i8s[8,8]*0.5x4 _x3 i32s[8]*0.25x4 _ _ " + other + " " + state +
            " _x4 -> " + output + " " + state + " " + other,
        [=](QLSTMV2Layer& layer) {
          layer.scaleInputGate = layer.scaleForgetGate = layer.scaleCellGate = 0x1p-12f;
          layer.scaleOutputGate = gateScale;
          layer.scaleHiddenState = 0x1p-7f;
          layer.selfUpdate = keepsStates;
        });
  };
  const std::string input = "i8a[1,4]", output = "i8a[1,8]*0.0078125";

  // The DSP computes gates with 12 bits behind the point, so their scale must be 2^-12.
  EXPECT_EQ(getReasons(input, output, /*gateScale=*/0x1p-12f, /*keepsStates=*/false), "");
  EXPECT_EQ(getReasons(input, "i8a[1,8]*0.0078125+1", /*gateScale=*/0.5f, /*keepsStates=*/true),
            "states that the layer keeps are unsupported\ngate scale (0.5)\n"
            "output zeropoint (1)\n");

  EXPECT_EQ(getReasons("i8a[1,4]{1,2,3,4}", output, /*gateScale=*/0x1p-12f, /*keepsStates=*/false),
            "QuantFullLSTM input should not be a constant.\n");
}

TEST(VpuRulesTest, ReasonsAgainstElementWiseLayers) {
  constexpr char kByteOperation[] = "false unsupported element-wise quant8 op\n";
  constexpr char kHalfOperation[] = "false unsupported element-wise fp16 op\n";
  constexpr char kHalfType[] = "unsupported data type: Float16\n";
  const std::string bytes = "u8a[4] u8a[4] -> u8a[4]", halves = "f16[4] f16[4] -> f16[4]";

  // Some operations aren't supported for 8-bit data, and others not for half precision, which also
  // needs a DSP with an FPU.
  EXPECT_EQ(GetVpuReasons<ElementWiseRSubLayer>(bytes), kByteOperation);
  EXPECT_EQ(GetVpuReasons<SquaredDifferenceLayer>(bytes), kByteOperation);
  EXPECT_EQ(GetVpuReasons<ElementWiseMaxLayer>(halves, {}, TargetId::VPU_FPU), kHalfOperation);
  EXPECT_EQ(GetVpuReasons<ElementWiseMaxLayer>(halves),
            std::string(kHalfType) + kHalfType + kHalfType + kHalfOperation);
  EXPECT_EQ(GetVpuReasons<ElementWiseAddLayer>(halves, {}, TargetId::VPU_FPU), "");
  EXPECT_EQ(GetVpuReasons<ElementWiseDivLayer>(halves, {}, TargetId::VPU_FPU), "");
  EXPECT_EQ(GetVpuReasons<ElementWiseAddLayer>("u8a[4] u8a[4] -> f16[4]", {}, TargetId::VPU_FPU),
            kHalfType);
  EXPECT_EQ(GetVpuReasons<ElementWiseAddLayer>("i32[4] i32[4] -> i32[4]"),
            "false unsupported element-wise int32 op\n");

  // The DSP can't store the factor that converts the differences to so small a scale.
  EXPECT_EQ(GetVpuReasons<ElementWiseSubLayer>("u8a[4] u8a[4] -> u8a[4]*0.000001"),
            "QuantizeMultiplierSmallerThanOne( realOutputMultiplier, &outputMultiplier, "
            "&outputShift) QuantizeMultiplierSmallerThanOne on output's multiplier fails\n");
  // The DSP can only compute products with a scale above 1 * 1. So the passes give the result such
  // a scale, and add a layer that converts it to 0.5.
  EXPECT_EQ(GetVpuReasons<ElementWiseMulLayer>("u8a[4] u8a[4] -> u8a[4]*0.5"), "");
  // A maximum needs four buffers, but memory is kept free to round up the sizes of only three. So
  // the planned tile takes 101056 bytes, 16 more than the smaller bank has.
  EXPECT_EQ(GetVpuReasons<ElementWiseMaxLayer>("u8a[1,25387,2] u8a[1,25387,1] -> u8a[1,25387,2]"),
            "ElementWise: TileSetup fails.\n");
}

TEST(VpuRulesTest, ReasonsAgainstPowers) {
  const auto getReasons = [](const std::string& type, const std::string& exponent,
                             TargetId::Kind target) {
    return GetVpuReasons<PowLayer>(type + "[4] " + exponent + " -> " + type + "[4]", {}, target);
  };

  // With the scale 0.5, the stored numbers 4 and 6 stand for the exponents 2 and 3.
  EXPECT_EQ(getReasons("u8a", "u8a{4,4}*0.5", TargetId::VPU), "");
  EXPECT_EQ(getReasons("u8a", "u8a{4,6}*0.5", TargetId::VPU),
            "IsValue(*expConst, 2.f) VPU only supports exponent = 2.f\n");
  EXPECT_EQ(getReasons("u8a", "u8a[1]", TargetId::VPU),
            "false VPU only supports constant exponent in Pow layer.\n");

  // With an FPU, the DSP also computes square roots. In half precision, 0.5 has the bits 0x3800,
  // that is, 14336.
  EXPECT_EQ(getReasons("f16", "f16{14336}", TargetId::VPU_FPU), "");
  EXPECT_EQ(getReasons("i8s", "i8s{2}", TargetId::VPU_FPU),
            "false VPU only supports FP16/Asym Int8/Asym UInt8 in Pow layer.\n");
  // The first operand would have to be repeated, which the DSP can't do for powers.
  EXPECT_EQ(GetVpuReasons<PowLayer>("u8a[4] u8a{4,4,4,4,4,4,4,4}*0.5 -> u8a[2,4]"),
            "inputShape.IsSameDim(outputShape) input and output dimensions mismatch\n");
}

TEST(VpuRulesTest, ReasonsAgainstNormalisations) {
  constexpr char kBatch[] = "false VPU not support L2NormLayer for axis in batch.\n";
  const auto getL2NormReasons = [](const std::string& extents, const std::string& axes) {
    return GetVpuReasons<L2NormLayer>("u8a[" + extents + "]*0.1 i32" + axes + " -> u8a[" + extents +
                                      "]*0.0078125+128");
  };

  // The DSP can normalise one constant axis, but not the batch. Only tensors with four axes have a
  // batch.
  EXPECT_EQ(getL2NormReasons("2,4,4,8", "{-1}"), "");
  EXPECT_EQ(getL2NormReasons("2,4,4,8", "{0}"), kBatch);
  EXPECT_EQ(getL2NormReasons("2,4,4,8", "{-4}"), kBatch);
  EXPECT_EQ(getL2NormReasons("4,4,8", "{0}"), "");
  EXPECT_EQ(getL2NormReasons("4,4,8", "{0,1}"), "axis number (2)\n");
  EXPECT_EQ(getL2NormReasons("4,4,8", "[1]"), kConstant);

  // The other normalisations need an FPU. Their second and third operands, factors and summands,
  // must be constant.
  const std::string halves = "f16[1,8,8,2] f16{1,2} f16{1,2} -> f16[1,8,8,2]";
  EXPECT_EQ(GetVpuReasons<InstanceNormLayer>(halves, {}, TargetId::VPU_FPU), "");
  EXPECT_EQ(GetVpuReasons<InstanceNormLayer>(halves),
            "false VPU not support InstanceNormLayer now.\n");
  EXPECT_EQ(
      GetVpuReasons<InstanceNormLayer>("f16[4] f16[4] f16[4] -> f16[4]", {}, TargetId::VPU_FPU),
      std::string(kConstant) + kConstant);

  // For a LayerNormLayer, the DSP supports the axes -1 to -3, counted from the last one.
  const auto setAxes = [](int32_t normAxis, int32_t paramsAxis) {
    return [=](LayerNormLayer& layer) {
      layer.beginNormAxis = normAxis, layer.beginParamsAxis = paramsAxis;
    };
  };
  EXPECT_EQ(GetVpuReasons<LayerNormLayer>(halves, setAxes(-3, -1), TargetId::VPU_FPU), "");
  EXPECT_EQ(GetVpuReasons<LayerNormLayer>(halves, setAxes(-4, 0), TargetId::VPU_FPU),
            "false Invalid beginParmAxis = 0\nfalse Invalid beginNormAxis = -4\n");
  // This image takes 256 * 256 * 2 * 2 bytes, more than the DSP's memory has.
  EXPECT_EQ(GetVpuReasons<LayerNormLayer>("f16[1,256,256,2] f16{1,2} f16{1,2} -> f16[1,256,256,2]",
                                          setAxes(-3, -1)),
            "false VPU not support LayerNormLayer now.\n"
            "(inputHeight * inputWidth * inputDepth + gammaSize) * elemSize <= bankSizeAvail Input "
            "tile + gamma physical size larger than localMem size is not supported.\n");

  // The DSP's command has no field for an epsilon.
  Context notes;
  const auto addToVariance = [&](LayerNormLayer& layer) {
    setAxes(-1, -1)(layer);
    layer.annotations.Set(notes.InternString(kEpsilon), notes.CreateAnnotation(1e-5));
  };
  EXPECT_EQ(GetVpuReasons<LayerNormLayer>(halves, addToVariance, TargetId::VPU_FPU),
            "nothing can be added to the variance\n");
}

// All elements of one mean must fit into the smaller bank of the DSP's memory.
TEST(VpuRulesTest, ReasonsAgainstMean) {
  constexpr char kTooLarge[] =
      "minInSize < bankSizeAvail The shape is too large to fit in local memory.\n";
  EXPECT_EQ(GetVpuReasons<MeanLayer>("u8a[2,7,7,256] i32{0,1,2} -> u8a[256]"), "");
  EXPECT_EQ(GetVpuReasons<MeanLayer>("u8a[1,400,300,1] i32{1,2} -> u8a[1]"), kTooLarge);

  // The bank has 101040 bytes, of which 64 hold a sum. Buffers take multiples of 64 bytes. The
  // first operand has 100928 bytes, which is such a multiple, and fits beside the sum. The second
  // one is rounded up to 100992 bytes, and doesn't fit.
  EXPECT_EQ(GetVpuReasons<MeanLayer>("u8a[2,50464] i32{1,0} -> u8a[1]"), "");
  EXPECT_EQ(GetVpuReasons<MeanLayer>("u8a[2,50488] i32{1,0} -> u8a[1]"), kTooLarge);

  // This tensor has no axis 2.
  EXPECT_EQ(GetVpuReasons<MeanLayer>("u8a[2,4] i32{2} -> u8a[1]"),
            "false Mean: axis should not be null.\n");
}

TEST(VpuRulesTest, ReasonsAgainstComparisonsAndSelect) {
  // An operand can be repeated along an axis if it has one element there, but not if it has two.
  EXPECT_EQ(GetVpuReasons<LessLayer>("u8a[1,4,4,3] u8a[1,2,4,3] -> bool[1,4,4,3]"),
            "inputShape1.GetDimensions()[i] == 1 || inputShape2.GetDimensions()[i] == 1 "
            "unsupported input dimensions\n");
  // The third operand is the condition, which must be Boolean.
  EXPECT_EQ(GetVpuReasons<SelectLayer>("u8a{1} u8a{2} u8a[1] -> u8a[1,1]"),
            "unsupported data type: UInt8-Asymmetric\n"
            "!qir::isa<qir::Constant>(input1) || !qir::isa<qir::Constant>(input2) both inputs are "
            "constant\ninputShape.IsSameDim(outputShape) input and output dimensions mismatch\n");
}

TEST(VpuRulesTest, ReasonsAgainstOtherMovements) {
  // The second operand, the size of the blocks, isn't constant. The third would crop the result.
  EXPECT_EQ(GetVpuReasons<BatchToSpaceLayer>("u8a[4,1,1,3] i32[2] i32[2,2]{0,0,0,1} -> "
                                             "u8a[1,2,2,3]"),
            std::string(kConstant) + "noCrops(*qir.GetCrops()) non-zero crops are unsupported\n");
  // One command can join at most 6 tensors.
  EXPECT_EQ(GetVpuReasons<ConcatLayer>("u8a[1]x7 -> u8a[7]"), "input number (7)\n");
  EXPECT_EQ(GetVpuReasons<PadLayer>("u8a[1] i32[1,2] -> u8a[3]"), kConstant);
  EXPECT_EQ(GetVpuReasons<SliceLayer>("u8a[3] i32{1} i32{1} -> u8a[1]*2"), kNoRequant);
  EXPECT_EQ(GetVpuReasons<ArgMaxLayer>("f32[3] -> i32[1]"), "unsupported data type: Float32\n");
  EXPECT_EQ(GetVpuReasons<SumLayer>("u8a[3] i32[1] -> u8a[1]"), kConstant);
}

TEST(VpuRulesTest, ReasonsAgainstSlices) {
  // The layer copies every `stride`-th of 9 elements, from the position `begin` on.
  const auto getReasons = [](const std::string& begin, const std::string& stride,
                             const char* output) {
    return GetVpuReasons<StridedSliceLayer>("u8a[9] i32{" + begin + "} i32{" + stride + "} -> " +
                                            output);
  };

  // This reads the positions 3 and 1. A third element would be at -1, and the message names the
  // position after that.
  EXPECT_EQ(getReasons("3", "-2", "u8a[2]"), "");
  EXPECT_EQ(getReasons("3", "-2", "u8a[3]"), "end >= strideData[i] end[0] = -3 is not supported\n");

  EXPECT_EQ(getReasons("-1", "1", "u8a[1]*2"),
            "beginData[i] >= 0 begin[0] = -1 is not supported\n" + std::string(kNoRequant));
  // Position 8 is the last one, so there is no second element.
  EXPECT_EQ(getReasons("8", "1", "u8a[2]"),
            "SliceBase: begin 8 and stride 1 lead outside axis 0\n");
}

TEST(VpuRulesTest, ReasonsAgainstSplitsAndTiles) {
  const auto getSplitReasons = [](const std::string& text, uint32_t axis, bool isEqual = true) {
    return GetVpuReasons<SplitLayer>(
        text, [=](SplitLayer& layer) { layer.axis = axis, layer.equalSize = isEqual; });
  };

  // One command can make at most 6 parts, which must have the same size.
  EXPECT_EQ(getSplitReasons("u8a[12] -> u8a[2]x6", 0), "");
  EXPECT_EQ(getSplitReasons("u8a[14] -> u8a[2]x7", 0), "number of splits (7)\n");
  EXPECT_EQ(getSplitReasons("u8a[10] -> u8a[2]x4", 0),
            "inputShape.GetDimensions()[axis] % numSplits == 0 Invalid axis to be splited (10), "
            "the dimension should be divided by number of splits (4)\n");
  EXPECT_EQ(getSplitReasons("u8a[12] -> u8a[6]x2", /*axis=*/1, /*isEqual=*/false),
            "qir.IsEqualSize() Tensor should be split into equal size\n"
            "(axis >= 0) && (axis < inputShape.GetRank()) Invalid axis = 1 to be splitted\n");

  // A TileLayer repeats a tensor, so each extent of the result must be a multiple of the operand's.
  EXPECT_EQ(GetVpuReasons<TileLayer>("u8a[2,3] i32{2,3} -> u8a[4,9]"), "");
  for (const char* text : {"u8a[2,3] i32{2,3} -> u8a[4,8]", "u8a[0,3] i32{2,1} -> u8a[0,3]"}) {
    EXPECT_EQ(GetVpuReasons<TileLayer>(text),
              "output4D.GetDimensions()[i] % input4D.GetDimensions()[i] == 0 Invalid multiples: "
              "output dimensions should be divided by input dimensions\n");
  }
  // The DSP reads whole rows, but this tensor is a single row with 400 * 300 bytes. That is too
  // much for its memory.
  EXPECT_EQ(GetVpuReasons<TileLayer>("u8a[400,300] i32{2,1} -> u8a[800,300]"),
            "Tile: TileSetup fails.\n");
}

TEST(VpuRulesTest, ReasonsAgainstGatherPackAndFill) {
  const auto getGatherReasons = [](const std::string& text, uint32_t axis) {
    return GetVpuReasons<GatherLayer>(text, [=](GatherLayer& layer) { layer.axis = axis; });
  };
  EXPECT_EQ(getGatherReasons("u8a[1,4,4,3] i32{0} -> u8a[1,1,4,3]", 1), "");
  // The layer gathers along the batch, which is axis 3 if the last one is 0.
  EXPECT_EQ(getGatherReasons("u8a[2,4,4,3] u8a[1] -> u8a[1,4,4,3]*2", 0),
            "unsupported data type: UInt8-Asymmetric\n"
            "input4D.GetDimensions()[qir::Dimensions::Index::N] == 1 Only support single batch\n"
            "axis (3)\nqir::isa<qir::Constant>(qir.GetIndices()) \n" +
                std::string(kNoRequant));

  // These tensors are cut into several tiles. All elements along the axis must fit into a tile,
  // which can have at most 32767 bytes.
  EXPECT_EQ(getGatherReasons("u8a[32000,10] i32{0} -> u8a[1,10]", 0), "");
  EXPECT_EQ(getGatherReasons("u8a[40000,10] i32{0} -> u8a[1,10]", 0), "Gather: TileSetup fails.\n");

  EXPECT_EQ(getGatherReasons("u8a[4,10] i32{4} -> u8a[1,10]", 0),
            "Gather: index 4 lies outside its axis\n");

  // One command can join at most 6 tensors, and the result can have at most four axes.
  EXPECT_EQ(GetVpuReasons<PackLayer>("u8a[2]x7 -> u8a[7,2]"), "input number (7)\n");
  EXPECT_EQ(GetVpuReasons<PackLayer>("u8a[1,1,1,2]x2 -> u8a[2,1,1,1,2]"),
            "supported Input rank must be smaller than 3D.\n"
            "qir.GetResult(0)->GetShape().GetRank() <= 4 Output rank must be smaller than 4D.\n");

  // Only a DSP with an FPU can fill a tensor with floating-point numbers.
  EXPECT_EQ(GetVpuReasons<FillLayer>("i32{2} f32[1] -> f32[2]", {}, TargetId::VPU_FPU), "");
  EXPECT_EQ(GetVpuReasons<FillLayer>("i32{2} f32[1] -> f32[2]"),
            "unsupported data type: Float32\n");
  EXPECT_EQ(GetVpuReasons<FillLayer>("i32{2} u8a[1] -> u8a[2]*2"),
            "value and output should have same zero-point and scale\n");
}

TEST(VpuRulesTest, ReasonsAgainstBlocks) {
  const auto getReasons = [](const std::string& text, int32_t size) {
    return GetVpuReasons<SpaceToDepthLayer>(
        text, [=](SpaceToDepthLayer& layer) { layer.blockSize = size; });
  };
  EXPECT_EQ(getReasons("u8a[1,2,2,1] -> u8a[1,2,2,1]", 1), "");
  EXPECT_EQ(getReasons("u8a[2,2,1] -> u8a[1,1,1,4]", -2),
            "qir.GetInput()->GetShape().GetRank() == 4 Input rank must be 4D.\n"
            "block size (-2)\n");
  EXPECT_EQ(GetVpuReasons<SpaceToBatchLayer>("f32[1,2,2,1] i32[2] i32[2,2] -> f32[4,1,1,1]"),
            "qir.HasConstBlockSize() Dynamice block size not support.\n");
}

TEST(VpuRulesTest, ReasonsAgainstReduceMaxAndTopK) {
  constexpr char kWholeImages[] = "false Reducation of N + H + W in 4D input is not supported\n";
  const auto getReduceReasons = [](const std::string& extents, const std::string& axes) {
    return GetVpuReasons<ReduceMaxLayer>("u8a[" + extents + "] i32{" + axes + "} -> u8a[1]");
  };

  // The DSP can't reduce batch, rows and columns together, unless one of them has a single element.
  EXPECT_EQ(getReduceReasons("2,4,4,8", "0,1,2"), kWholeImages);
  EXPECT_EQ(getReduceReasons("2,2,2,2", "0,1,2,3"), kWholeImages);
  EXPECT_EQ(getReduceReasons("1,4,4,8", "0,1,2"), "");
  EXPECT_EQ(getReduceReasons("4,4,8", "0,1,-1"), "");
  EXPECT_EQ(GetVpuReasons<ReduceAnyLayer>("u8a[2,4] i32{0} -> u8a[4]"),
            "unsupported data type: UInt8-Asymmetric\n");

  // The layer should find the 5 largest of 4 elements.
  EXPECT_EQ(GetVpuReasons<TopKLayer>("u8a[4] i32[]{5} -> u8a[5]*2 u8a[4]"),
            "unsupported data type: UInt8-Asymmetric\n"
            "valueShape.IsSameDim(indexShape) output values and output indices should have the "
            "same dimensions\n" +
                std::string(kNoRequant) +
                "kVal > 0 && kVal <= static_cast<int32_t>(inputShape.GetSizeOfLastDim()) "
                "Invalid K = 5\n");
}

TEST(VpuRulesTest, ReasonsAgainstResizeAndRegions) {
  // The factor between the scales must be below 2^20 = 1048576.
  EXPECT_EQ(GetVpuReasons<ResizeLayer>("u8a[1,4,4,1]*1048576 -> u8a[1,8,8,1]"),
            "QuantizeMultiplierSmallerThanOne( realMultiplier, &outputMultiplier, &outputShift) "
            "ResizeOP: QuantizeMultiplierSmallerThanOne on output's multiplier fails\n");
  EXPECT_EQ(GetVpuReasons<ResizeLayer>("u8a[4,4,1] -> u8a[1,8,8,1]"),
            "qir.GetInput()->GetShape().GetRank() == 4 Input rank must be 4D.\n");

  // A RoiAlignLayer interpolates each pixel of its result from up to 16 x 16 samples. `samples` is
  // their number along the height.
  const auto getRoiAlignReasons = [](const std::string& text, int32_t samples, float widthRatio = 1,
                                     float heightRatio = 1) {
    return GetVpuReasons<RoiAlignLayer>(text, [=](RoiAlignLayer& layer) {
      layer.widthRatio = widthRatio, layer.heightRatio = heightRatio;
      layer.samplingWidth = 1, layer.samplingHeight = samples;
    });
  };
  const std::string map = "u8a[1,9,9,2] ", result = " i32[3] -> u8a[3,7,7,2]";
  EXPECT_EQ(getRoiAlignReasons(map + "u16a[3,4]*0.125" + result, 16), "");
  EXPECT_EQ(getRoiAlignReasons(map + "u16a[3,4]*0.25+1" + result, 17),
            "sample height (17)\nroi scale (0.25)\nroi zeropoint (1)\n");

  // The DSP divides by the ratios. 1e-40 is so small that the quotients can become infinite.
  const auto hasReason = testing::HasSubstr("ratios of pictures and maps have to be");
  for (const float ratio : {0.0f, -1.0f, 1e-40f, INFINITY, NAN}) {
    const std::string text = map + "u16a[3,4]*0.125" + result;
    EXPECT_THAT(getRoiAlignReasons(text, 1, /*widthRatio=*/ratio), hasReason) << ratio;
    EXPECT_THAT(getRoiAlignReasons(text, 1, 1, /*heightRatio=*/ratio), hasReason) << ratio;
  }

  // A channel of this image takes 400 * 500 bytes. Together with the other buffers, it doesn't fit
  // into the DSP's memory.
  EXPECT_EQ(getRoiAlignReasons("u8a[1,400,500,2] u16a[100,4]*0.125 i32[100] -> u8a[100,7,7,2]", 1),
            "RoiAlignV2: TileSetup fails.\n");
  // The 100 * 100 samples, with 16 bytes each, don't fit into the smaller bank.
  EXPECT_EQ(getRoiAlignReasons(map + "u16a[3,4]*0.125 i32[3] -> u8a[3,100,100,2]", 1),
            "tempSize < bankSizeAvail The shape is too large to fit in local memory.\n");

  EXPECT_EQ(GetVpuReasons<CropAndResizeLayer>("u8a[?,9,9,2] u16a[3,4] i32[3] -> u8a[3,7,7,2]"),
            "false CropAndResize is not supported.\n");
}

}  // namespace
}  // namespace quiren::vpu
