#include <gmock/gmock.h>

#include "qir/LayerQueries.h"
#include "tests/support/VpuReasons.h"

namespace quiren::vpu {
namespace {

using namespace qir;
using compiler::TargetId;
using test::GetVpuReasons;

constexpr char kNoRequant[] =
    "VerifyNoRequant(*qir.GetInput(), qir) input and output should have same zero-point and "
    "scale\n";
constexpr char kConstant[] = "This tensor should be constant\n";

TEST(VpuRulesTest, ReasonsAgainstAnyLayer) {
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
  EXPECT_EQ(GetVpuReasons<ClipLayer>("u8a[1,1,1,?,9] -> u8a[1]"), "unsupported operation\n");
  // Only the product of the inner extents counts.
  EXPECT_EQ(GetVpuReasons<SquareLayer>("f32[2,3,4,100,700] -> f32[2,3,4,100,700]"),
            "unsupported normalized dimension size for SquareLayer\n");
  EXPECT_EQ(GetVpuReasons<SquareLayer>("f32[2,3,4,100,600] -> u8a[2,3,4,100,600]"),
            "unsupported data type: Float32\n");
}

TEST(VpuRulesTest, ReasonsAgainstActivations) {
  EXPECT_EQ(GetVpuReasons<ReLU6Layer>("u8a[4]*0.5 -> u8a[4]"), kNoRequant);
  EXPECT_EQ(GetVpuReasons<ReLU6Layer>("f32[4] -> f32[4]"),
            "unsupported data type: Float32\nunsupported data type: Float32\n");

  EXPECT_EQ(GetVpuReasons<SigmoidLayer>("u8a[4]*0.1 -> u8a[4]*0.00390625"), "");
  EXPECT_EQ(GetVpuReasons<SigmoidLayer>("u8a[4]*0.1 -> u8a[4]*0.004+128"),
            "output scale (0.004)\noutput zeropoint (128)\n");
  EXPECT_EQ(GetVpuReasons<SigmoidLayer>("u8a[4]*0.1 -> i8a[4]*0.00390625+0"),
            "output zeropoint (0)\n");
  EXPECT_EQ(GetVpuReasons<SigmoidLayer>("f32[4] -> u8a[4]*0.00390625"),
            "unsupported data type: Float32\n");
  EXPECT_EQ(GetVpuReasons<TanhLayer>("u8a[4]*0.1 -> u8a[4]*0.0078125+128"), "");

  EXPECT_EQ(GetVpuReasons<PReluLayer>("u8a[2,8]*0.5 u8a[2,8]*0.5 -> u8a[2,8]*0.25"),
            "qir::isa<qir::Constant>(alpha) alpha should be a constant tensor.\n"
            "alpha->GetSize() == alpha->GetShape().GetSizeOfLastDim() the size of alpha should be "
            "equal to its channel size.\n"
            "inputScale * alphaScale < outputScale inputScale * alphaScale need to be smaller than "
            "outputScale.\n");
}

TEST(VpuRulesTest, ReasonsAgainstSoftMax) {
  const auto axis = [](uint32_t value, float beta = 1) {
    return [=](SoftMaxLayer& layer) { layer.axis = value, layer.beta = beta; };
  };
  const std::string image = "u8a[1,4,4,8]*0.1 -> u8a[1,4,4,8]*0.00390625";
  EXPECT_EQ(GetVpuReasons<SoftMaxLayer>(image, axis(0)),
            "axis != 0 SoftMax cannot support axis for batch dimension.\n");
  EXPECT_EQ(GetVpuReasons<SoftMaxLayer>(image, axis(4)),
            "axis < qir.GetShape().GetRank() SoftMax axis should be smaller than rank.\n");
  EXPECT_EQ(GetVpuReasons<SoftMaxLayer>(image, axis(1, 0)),
            "beta > 0.0f SoftMax beta must be positive.\n");
  EXPECT_EQ(GetVpuReasons<SoftMaxLayer>(image, axis(1, 1e-8f)),
            "inputBetaMultiplier > 1 Softmax failed quantization.\n");
  EXPECT_EQ(GetVpuReasons<SoftMaxLayer>("u8a[4] -> u8a[4]*0.0039", axis(0)),
            "output scale (0.0039)\n");
  EXPECT_EQ(GetVpuReasons<SoftMaxLayer>("i8s[4] -> i8s[4]*0.00390625", axis(0)),
            "unsupported data type: Int8-Symmetric\n");
  EXPECT_EQ(GetVpuReasons<SoftMaxLayer>("f16[2,4,4] -> f16[2,4,4]", axis(1), TargetId::VPU_FPU),
            "2 == qir.GetShape().GetRank() || 4 == qir.GetShape().GetRank() SoftMax only support "
            "2D or 4D tensor\n");
}

TEST(VpuRulesTest, ReasonsAgainstConversions) {
  EXPECT_EQ(GetVpuReasons<CastLayer>("i8a[4] -> i32[4]"),
            "unsupported data type: Int8-Asymmetric\n");
  EXPECT_EQ(GetVpuReasons<QuantizeLayer>("f16[?] -> u8a[?]"),
            "false VPU does not support Quantize on this platform\n");
  EXPECT_EQ(GetVpuReasons<QuantizeLayer>("f16[4] -> u8a[2,2]", {}, TargetId::VPU_FPU),
            "input4D.GetDimensions() == output4D.GetDimensions() Input dimensions and output "
            "dimensions are different!\n");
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
  const auto window = [](NNSize stride, NNSize dilation) {
    return [=](Conv2DLayer& layer) { layer.stride = stride, layer.dilationRate = dilation; };
  };
  const std::string in = "u8a[1,40,40,4] ";
  const std::string out = " -> u8a[1,40,40,2]";
  const std::string bias = " i32{1,2}";
  const auto filter = [](uint32_t height, uint32_t width) {
    std::string values = "0";
    for (uint32_t i = 1; i < 2 * height * width * 4; ++i) values += ",0";
    return fmt::format("u8a[2,{},{},4]{{{}}}", height, width, values);
  };
  EXPECT_EQ(GetVpuReasons<Conv2DLayer>(in + filter(1, 17) + bias + out, window({3, 3}, {1, 1})),
            "stride.width == 1 || stride.width == 2 || stride.width == 4 stride should be 1 or 2 "
            "or 4\nfilter width (17)\n");
  EXPECT_EQ(GetVpuReasons<Conv2DLayer>(in + filter(9, 9) + bias + out, window({3, 2}, {37, 2})),
            "stride.width == stride.height invalid stride\nfilter width (9)\nfilter height (9)\n"
            "dilation.width == dilation.height invalid dilation rate\ndilation width (37)\n");
  EXPECT_EQ(GetVpuReasons<Conv2DLayer>(in + "u8a[2,3,3,4] i32[2]" + out, window({1, 1}, {1, 1})),
            "!qir.HasDynamicWeight() Unsupport dynamic weight for Conv2D.\n"
            "qir.GetConstBias() bias should be constant\n");
  EXPECT_EQ(GetVpuReasons<Conv2DLayer>("f32[1,40,4] " + filter(3, 3) + bias + " -> u8a[1,40,2]",
                                       window({1, 1}, {1, 1})),
            "unsupported data type: Float32\n"
            "qir.GetInput()->GetShape().GetRank() == 4 Input rank must be 4D.\n"
            "qir.GetResult(0)->GetShape().GetRank() == 4 Output rank must be 4D.\n");
}

TEST(VpuRulesTest, ReasonsAgainstBoxes) {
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
}

// There is a box for each class, with four coordinates.
TEST(VpuRulesTest, EachScoreNeedsABox) {
  const auto getReasons = [](const std::string& boxes, int32_t kernel) {
    return GetVpuReasons<BoxNmsLimitLayer>(
        "u8a[4,2]*0.5 " + boxes + "*0.125 i32[4] -> u8a[4]*0.5 u16a[4,4]*0.125 i32[4] i32[4]",
        [=](BoxNmsLimitLayer& layer) { layer.kernelKind = kernel; });
  };
  EXPECT_EQ(getReasons("u16a[4,8]", 2), "");
  EXPECT_EQ(getReasons("u16a[4,4]", 3),
            "soft-NMS kernel (3)\nthere should be a box for each score\n");
}

TEST(VpuRulesTest, ReasonsAgainstHeatmaps) {
  EXPECT_EQ(GetVpuReasons<HeatmapMaxKeyLayer>(
                "u8a[1,4,4,2]*0.5 u16a[1,4]*0.25 -> u8a[1,2]*0.5 u16a[1,2,2]*0.125+1"),
            "boxes scale (0.25)\nkeypoint zeropoint (1)\n");
}

// The command has one scale and one zero point for all weights, so they must have the same.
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
  EXPECT_EQ(getReasons(input, output, 0x1p-12f, false), "");
  EXPECT_EQ(getReasons(input, "i8a[1,8]*0.0078125+1", 0.5f, true),
            "states that the layer keeps are unsupported\ngate scale (0.5)\n"
            "output zeropoint (1)\n");
  EXPECT_EQ(getReasons("i8a[1,4]{1,2,3,4}", output, 0x1p-12f, false),
            "QuantFullLSTM input should not be a constant.\n");
}

TEST(VpuRulesTest, ReasonsAgainstElementWiseLayers) {
  constexpr char kByteOperation[] = "false unsupported element-wise quant8 op\n";
  constexpr char kHalfOperation[] = "false unsupported element-wise fp16 op\n";
  constexpr char kHalfType[] = "unsupported data type: Float16\n";
  const std::string bytes = "u8a[4] u8a[4] -> u8a[4]", halves = "f16[4] f16[4] -> f16[4]";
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
  EXPECT_EQ(GetVpuReasons<ElementWiseSubLayer>("u8a[4] u8a[4] -> u8a[4]*0.000001"),
            "QuantizeMultiplierSmallerThanOne( realOutputMultiplier, &outputMultiplier, "
            "&outputShift) QuantizeMultiplierSmallerThanOne on output's multiplier fails\n");
  // This is possible because the result gets another scale first, and is converted afterwards.
  EXPECT_EQ(GetVpuReasons<ElementWiseMulLayer>("u8a[4] u8a[4] -> u8a[4]*0.5"), "");
  // Not even the smallest tile fits in memory.
  EXPECT_EQ(GetVpuReasons<ElementWiseMaxLayer>("u8a[1,25387,2] u8a[1,25387,1] -> u8a[1,25387,2]"),
            "ElementWise: TileSetup fails.\n");
}

TEST(VpuRulesTest, ReasonsAgainstPowers) {
  const auto getReasons = [](const std::string& type, const std::string& exponent,
                             TargetId::Kind target) {
    return GetVpuReasons<PowLayer>(type + "[4] " + exponent + " -> " + type + "[4]", {}, target);
  };
  EXPECT_EQ(getReasons("u8a", "u8a{4,4}*0.5", TargetId::VPU), "");
  EXPECT_EQ(getReasons("u8a", "u8a{4,6}*0.5", TargetId::VPU),
            "IsValue(*expConst, 2.f) VPU only supports exponent = 2.f\n");
  EXPECT_EQ(getReasons("u8a", "u8a[1]", TargetId::VPU),
            "false VPU only supports constant exponent in Pow layer.\n");
  EXPECT_EQ(getReasons("f16", "f16{14336}", TargetId::VPU_FPU), "");  // 0.5
  EXPECT_EQ(getReasons("i8s", "i8s{2}", TargetId::VPU_FPU),
            "false VPU only supports FP16/Asym Int8/Asym UInt8 in Pow layer.\n");
  // The first operand would have to be repeated, which the DSP can't do for powers.
  EXPECT_EQ(GetVpuReasons<PowLayer>("u8a[4] u8a{4,4,4,4,4,4,4,4}*0.5 -> u8a[2,4]"),
            "inputShape.IsSameDim(outputShape) input and output dimensions mismatch\n");
}

TEST(VpuRulesTest, ReasonsAgainstNormalisations) {
  constexpr char kBatch[] = "false VPU not support L2NormLayer for axis in batch.\n";
  const auto norm = [](const std::string& extents, const std::string& axes) {
    return GetVpuReasons<L2NormLayer>("u8a[" + extents + "]*0.1 i32" + axes + " -> u8a[" + extents +
                                      "]*0.0078125+128");
  };
  EXPECT_EQ(norm("2,4,4,8", "{-1}"), "");
  EXPECT_EQ(norm("2,4,4,8", "{0}"), kBatch);
  EXPECT_EQ(norm("2,4,4,8", "{-4}"), kBatch);
  EXPECT_EQ(norm("4,4,8", "{0}"), "");
  EXPECT_EQ(norm("4,4,8", "{0,1}"), "axis number (2)\n");
  EXPECT_EQ(norm("4,4,8", "[1]"), kConstant);

  const std::string halves = "f16[1,8,8,2] f16{1,2} f16{1,2} -> f16[1,8,8,2]";
  EXPECT_EQ(GetVpuReasons<InstanceNormLayer>(halves, {}, TargetId::VPU_FPU), "");
  EXPECT_EQ(GetVpuReasons<InstanceNormLayer>(halves),
            "false VPU not support InstanceNormLayer now.\n");
  EXPECT_EQ(
      GetVpuReasons<InstanceNormLayer>("f16[4] f16[4] f16[4] -> f16[4]", {}, TargetId::VPU_FPU),
      std::string(kConstant) + kConstant);
  const auto axes = [](int32_t normAxis, int32_t paramsAxis) {
    return [=](LayerNormLayer& layer) {
      layer.beginNormAxis = normAxis, layer.beginParamsAxis = paramsAxis;
    };
  };
  EXPECT_EQ(GetVpuReasons<LayerNormLayer>(halves, axes(-3, -1), TargetId::VPU_FPU), "");
  EXPECT_EQ(GetVpuReasons<LayerNormLayer>(halves, axes(-4, 0), TargetId::VPU_FPU),
            "false Invalid beginParmAxis = 0\nfalse Invalid beginNormAxis = -4\n");
  EXPECT_EQ(GetVpuReasons<LayerNormLayer>("f16[1,256,256,2] f16{1,2} f16{1,2} -> f16[1,256,256,2]",
                                          axes(-3, -1)),
            "false VPU not support LayerNormLayer now.\n"
            "(inputHeight * inputWidth * inputDepth + gammaSize) * elemSize <= bankSizeAvail Input "
            "tile + gamma physical size larger than localMem size is not supported.\n");
  Context notes;
  const auto addToVariance = [&](LayerNormLayer& layer) {
    axes(-1, -1)(layer);
    layer.annotations.Set(notes.InternString(kEpsilon), notes.CreateAnnotation(1e-5));
  };
  EXPECT_EQ(GetVpuReasons<LayerNormLayer>(halves, addToVariance, TargetId::VPU_FPU),
            "nothing can be added to the variance\n");
}

TEST(VpuRulesTest, ReasonsAgainstMean) {
  constexpr char kTooLarge[] =
      "minInSize < bankSizeAvail The shape is too large to fit in local memory.\n";
  EXPECT_EQ(GetVpuReasons<MeanLayer>("u8a[2,7,7,256] i32{0,1,2} -> u8a[256]"), "");
  EXPECT_EQ(GetVpuReasons<MeanLayer>("u8a[1,400,300,1] i32{1,2} -> u8a[1]"), kTooLarge);
  // The bank has 101040 bytes, of which 64 hold a sum.
  EXPECT_EQ(GetVpuReasons<MeanLayer>("u8a[2,50464] i32{1,0} -> u8a[1]"), "");
  EXPECT_EQ(GetVpuReasons<MeanLayer>("u8a[2,50488] i32{1,0} -> u8a[1]"), kTooLarge);
  EXPECT_EQ(GetVpuReasons<MeanLayer>("u8a[2,4] i32{2} -> u8a[1]"),
            "false Mean: axis should not be null.\n");
}

TEST(VpuRulesTest, ReasonsAgainstComparisonsAndSelect) {
  EXPECT_EQ(GetVpuReasons<LessLayer>("u8a[1,4,4,3] u8a[1,2,4,3] -> bool[1,4,4,3]"),
            "inputShape1.GetDimensions()[i] == 1 || inputShape2.GetDimensions()[i] == 1 "
            "unsupported input dimensions\n");
  EXPECT_EQ(GetVpuReasons<SelectLayer>("u8a{1} u8a{2} u8a[1] -> u8a[1,1]"),
            "unsupported data type: UInt8-Asymmetric\n"
            "!qir::isa<qir::Constant>(input1) || !qir::isa<qir::Constant>(input2) both inputs are "
            "constant\ninputShape.IsSameDim(outputShape) input and output dimensions mismatch\n");
}

TEST(VpuRulesTest, ReasonsAgainstOtherMovements) {
  EXPECT_EQ(GetVpuReasons<BatchToSpaceLayer>("u8a[4,1,1,3] i32[2] i32[2,2]{0,0,0,1} -> "
                                             "u8a[1,2,2,3]"),
            std::string(kConstant) + "noCrops(*qir.GetCrops()) non-zero crops are unsupported\n");
  EXPECT_EQ(GetVpuReasons<ConcatLayer>("u8a[1]x7 -> u8a[7]"), "input number (7)\n");
  EXPECT_EQ(GetVpuReasons<PadLayer>("u8a[1] i32[1,2] -> u8a[3]"), kConstant);
  EXPECT_EQ(GetVpuReasons<SliceLayer>("u8a[3] i32{1} i32{1} -> u8a[1]*2"), kNoRequant);
  EXPECT_EQ(GetVpuReasons<ArgMaxLayer>("f32[3] -> i32[1]"), "unsupported data type: Float32\n");
  EXPECT_EQ(GetVpuReasons<SumLayer>("u8a[3] i32[1] -> u8a[1]"), kConstant);
}

TEST(VpuRulesTest, ReasonsAgainstSlices) {
  const auto slice = [](const std::string& begin, const std::string& stride, const char* output) {
    return GetVpuReasons<StridedSliceLayer>("u8a[9] i32{" + begin + "} i32{" + stride + "} -> " +
                                            output);
  };
  EXPECT_EQ(slice("3", "-2", "u8a[2]"), "");
  EXPECT_EQ(slice("3", "-2", "u8a[3]"), "end >= strideData[i] end[0] = -3 is not supported\n");
  EXPECT_EQ(slice("-1", "1", "u8a[1]*2"),
            "beginData[i] >= 0 begin[0] = -1 is not supported\n" + std::string(kNoRequant));
  EXPECT_EQ(slice("8", "1", "u8a[2]"), "SliceBase: begin 8 and stride 1 lead outside axis 0\n");
}

TEST(VpuRulesTest, ReasonsAgainstSplitsAndTiles) {
  const auto split = [](const std::string& text, uint32_t axis, bool isEqual = true) {
    return GetVpuReasons<SplitLayer>(
        text, [=](SplitLayer& layer) { layer.axis = axis, layer.equalSize = isEqual; });
  };
  EXPECT_EQ(split("u8a[12] -> u8a[2]x6", 0), "");
  EXPECT_EQ(split("u8a[14] -> u8a[2]x7", 0), "number of splits (7)\n");
  EXPECT_EQ(split("u8a[10] -> u8a[2]x4", 0),
            "inputShape.GetDimensions()[axis] % numSplits == 0 Invalid axis to be splited (10), "
            "the dimension should be divided by number of splits (4)\n");
  EXPECT_EQ(split("u8a[12] -> u8a[6]x2", 1, false),
            "qir.IsEqualSize() Tensor should be split into equal size\n"
            "(axis >= 0) && (axis < inputShape.GetRank()) Invalid axis = 1 to be splitted\n");

  EXPECT_EQ(GetVpuReasons<TileLayer>("u8a[2,3] i32{2,3} -> u8a[4,9]"), "");
  for (const char* text : {"u8a[2,3] i32{2,3} -> u8a[4,8]", "u8a[0,3] i32{2,1} -> u8a[0,3]"}) {
    EXPECT_EQ(GetVpuReasons<TileLayer>(text),
              "output4D.GetDimensions()[i] % input4D.GetDimensions()[i] == 0 Invalid multiples: "
              "output dimensions should be divided by input dimensions\n");
  }
  EXPECT_EQ(GetVpuReasons<TileLayer>("u8a[400,300] i32{2,1} -> u8a[800,300]"),
            "Tile: TileSetup fails.\n");
}

TEST(VpuRulesTest, ReasonsAgainstGatherPackAndFill) {
  const auto gather = [](const std::string& text, uint32_t axis) {
    return GetVpuReasons<GatherLayer>(text, [=](GatherLayer& layer) { layer.axis = axis; });
  };
  EXPECT_EQ(gather("u8a[1,4,4,3] i32{0} -> u8a[1,1,4,3]", 1), "");
  EXPECT_EQ(gather("u8a[2,4,4,3] u8a[1] -> u8a[1,4,4,3]*2", 0),
            "unsupported data type: UInt8-Asymmetric\n"
            "input4D.GetDimensions()[qir::Dimensions::Index::N] == 1 Only support single batch\n"
            "axis (3)\nqir::isa<qir::Constant>(qir.GetIndices()) \n" +
                std::string(kNoRequant));
  EXPECT_EQ(gather("u8a[32000,10] i32{0} -> u8a[1,10]", 0), "");
  EXPECT_EQ(gather("u8a[40000,10] i32{0} -> u8a[1,10]", 0), "Gather: TileSetup fails.\n");
  EXPECT_EQ(gather("u8a[4,10] i32{4} -> u8a[1,10]", 0), "Gather: index 4 lies outside its axis\n");

  EXPECT_EQ(GetVpuReasons<PackLayer>("u8a[2]x7 -> u8a[7,2]"), "input number (7)\n");
  EXPECT_EQ(GetVpuReasons<PackLayer>("u8a[1,1,1,2]x2 -> u8a[2,1,1,1,2]"),
            "supported Input rank must be smaller than 3D.\n"
            "qir.GetResult(0)->GetShape().GetRank() <= 4 Output rank must be smaller than 4D.\n");

  EXPECT_EQ(GetVpuReasons<FillLayer>("i32{2} f32[1] -> f32[2]", {}, TargetId::VPU_FPU), "");
  EXPECT_EQ(GetVpuReasons<FillLayer>("i32{2} f32[1] -> f32[2]"),
            "unsupported data type: Float32\n");
  EXPECT_EQ(GetVpuReasons<FillLayer>("i32{2} u8a[1] -> u8a[2]*2"),
            "value and output should have same zero-point and scale\n");
}

TEST(VpuRulesTest, ReasonsAgainstBlocks) {
  const auto toDepth = [](const std::string& text, int32_t size) {
    return GetVpuReasons<SpaceToDepthLayer>(
        text, [=](SpaceToDepthLayer& layer) { layer.blockSize = size; });
  };
  EXPECT_EQ(toDepth("u8a[1,2,2,1] -> u8a[1,2,2,1]", 1), "");
  EXPECT_EQ(toDepth("u8a[2,2,1] -> u8a[1,1,1,4]", -2),
            "qir.GetInput()->GetShape().GetRank() == 4 Input rank must be 4D.\n"
            "block size (-2)\n");
  EXPECT_EQ(GetVpuReasons<SpaceToBatchLayer>("f32[1,2,2,1] i32[2] i32[2,2] -> f32[4,1,1,1]"),
            "qir.HasConstBlockSize() Dynamice block size not support.\n");
}

TEST(VpuRulesTest, ReasonsAgainstReduceMaxAndTopK) {
  constexpr char kWholeImages[] = "false Reducation of N + H + W in 4D input is not supported\n";
  const auto reduce = [](const std::string& extents, const std::string& axes) {
    return GetVpuReasons<ReduceMaxLayer>("u8a[" + extents + "] i32{" + axes + "} -> u8a[1]");
  };
  EXPECT_EQ(reduce("2,4,4,8", "0,1,2"), kWholeImages);
  EXPECT_EQ(reduce("2,2,2,2", "0,1,2,3"), kWholeImages);
  EXPECT_EQ(reduce("1,4,4,8", "0,1,2"), "");
  EXPECT_EQ(reduce("4,4,8", "0,1,-1"), "");
  EXPECT_EQ(GetVpuReasons<ReduceAnyLayer>("u8a[2,4] i32{0} -> u8a[4]"),
            "unsupported data type: UInt8-Asymmetric\n");

  EXPECT_EQ(GetVpuReasons<TopKLayer>("u8a[4] i32[]{5} -> u8a[5]*2 u8a[4]"),
            "unsupported data type: UInt8-Asymmetric\n"
            "valueShape.IsSameDim(indexShape) output values and output indices should have the "
            "same dimensions\n" +
                std::string(kNoRequant) +
                "kVal > 0 && kVal <= static_cast<int32_t>(inputShape.GetSizeOfLastDim()) "
                "Invalid K = 5\n");
}

TEST(VpuRulesTest, ReasonsAgainstResizeAndRegions) {
  EXPECT_EQ(GetVpuReasons<ResizeLayer>("u8a[1,4,4,1]*1048576 -> u8a[1,8,8,1]"),
            "QuantizeMultiplierSmallerThanOne( realMultiplier, &outputMultiplier, &outputShift) "
            "ResizeOP: QuantizeMultiplierSmallerThanOne on output's multiplier fails\n");
  EXPECT_EQ(GetVpuReasons<ResizeLayer>("u8a[4,4,1] -> u8a[1,8,8,1]"),
            "qir.GetInput()->GetShape().GetRank() == 4 Input rank must be 4D.\n");
  const auto align = [](const std::string& text, int32_t samples) {
    return GetVpuReasons<RoiAlignLayer>(text, [=](RoiAlignLayer& layer) {
      layer.widthRatio = layer.heightRatio = 1;
      layer.samplingWidth = 1, layer.samplingHeight = samples;
    });
  };
  const std::string map = "u8a[1,9,9,2] ", result = " i32[3] -> u8a[3,7,7,2]";
  EXPECT_EQ(align(map + "u16a[3,4]*0.125" + result, 16), "");
  EXPECT_EQ(align(map + "u16a[3,4]*0.25+1" + result, 17),
            "sample height (17)\nroi scale (0.25)\nroi zeropoint (1)\n");
  EXPECT_EQ(align("u8a[1,400,500,2] u16a[100,4]*0.125 i32[100] -> u8a[100,7,7,2]", 1),
            "RoiAlignV2: TileSetup fails.\n");
  EXPECT_EQ(align(map + "u16a[3,4]*0.125 i32[3] -> u8a[3,100,100,2]", 1),
            "tempSize < bankSizeAvail The shape is too large to fit in local memory.\n");
  EXPECT_EQ(GetVpuReasons<CropAndResizeLayer>("u8a[?,9,9,2] u16a[3,4] i32[3] -> u8a[3,7,7,2]"),
            "false CropAndResize is not supported.\n");
}

}  // namespace
}  // namespace quiren::vpu
