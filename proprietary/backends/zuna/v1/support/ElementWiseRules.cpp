#include <algorithm>
#include <cmath>

#include "common/Arithmetic.h"
#include "proprietary/backends/zuna/OperandLimits.h"
#include "proprietary/backends/zuna/QuantizedMultiplier.h"
#include "proprietary/backends/zuna/Requantization.h"
#include "proprietary/backends/zuna/legalization/ElementWise.h"
#include "proprietary/backends/zuna/v1/HiddenShift.h"
#include "proprietary/backends/zuna/v1/support/Rules.h"
#include "qir/LayerQueries.h"
#include "qir/Numbers.h"

// Rules for functions of one or two operands, and for conversions between types.

namespace quiren::zuna::V1_X {

using namespace qir;
using compiler::TargetId;

namespace {

// Returns whether a command can hold the factors that bring a product, or both operands of a sum,
// to the scale of the result. These are fixed-point factors: a multiplier and a shift to the right.
// For a factor that is too large, QuantizeMultiplier returns a multiplier of 0.
bool AreScalesSupported(const Shape& a, const Shape& b, const Shape& result, bool isProduct) {
  if (IsFloat(a.type) || IsFloat(result.type)) return true;

  // The accelerator shifts by a constant number of bits, the hidden shift, and by up to 31 further
  // bits that the command states.
  constexpr int32_t kMaxShift = 31;
  if (isProduct) {
    const int32_t hiddenShift = GetHiddenShiftOfProduct(a.type);
    // In single precision, as the encoder computes it.
    const float factor = a.GetScale() * b.GetScale() / result.GetScale();
    const QuantizedMultiplier quantized = QuantizeMultiplier(factor, hiddenShift);
    return quantized.multiplier != 0 && quantized.shift <= hiddenShift + kMaxShift;
  }

  // A sum has a factor for each operand, since their scales can differ.
  const int32_t hiddenShift = GetHiddenShift(a.type);
  const auto first = QuantizeMultiplier(a.GetScale() / result.GetScale(), hiddenShift);
  const auto second = QuantizeMultiplier(b.GetScale() / result.GetScale(), hiddenShift);

  const bool haveMultipliers = first.multiplier != 0 && second.multiplier != 0;
  // The command states the smaller shift for both operands, and the difference for the other one.
  const int32_t smallerShift = std::min(first.shift, second.shift);
  const int32_t difference = std::abs(first.shift - second.shift);
  return haveMultipliers && smallerShift <= hiddenShift + kMaxShift && difference <= kMaxShift;
}

void CheckScales(const Shape& a, const Shape& b, LayerReport& report, bool isProduct = false) {
  report.Need(AreScalesSupported(a, b, report.output, isProduct),
              "Quantization scale settings violate ZUNA constraint.");
}

// Checks what most element-wise layers need: tensors of the same element size, and a small batch.
void CheckElements(LayerReport& report) {
  report.NeedSameBitWidth();
  report.NeedBatchBelow256(report.layer.GetInput(0));
}

// Returns whether one operand can be repeated to the extents of the other one. When only one of
// them has a dynamic batch, the number of repetitions is unknown: then there must be a channel-wise
// command, which takes one value of the other operand for each channel.
bool AreExtentsCompatible(const ElementWiseBase& layer, TargetId::Kind target) {
  const Tensor *a = layer.GetFirstInput(), *b = layer.GetSecondInput();
  if (a->shape.IsDynamic() == b->shape.IsDynamic()) {
    return GetBroadcastMultiples(a->shape, b->shape) || GetBroadcastMultiples(b->shape, a->shape);
  }
  if (b->shape.IsDynamic()) std::swap(a, b);
  return IsChannelwise(a->shape, b->shape) && HasChannelWiseCommand(target, layer, *b);
}

void CheckNotPerChannel(const Layer& layer, LayerReport& report) {
  report.Need(!layer.GetInput(0)->shape.IsPerChannelQuantized(),
              "{} doesn't support per channel quantized input", layer.GetKindName());
}

}  // namespace

// Returns whether the accelerator can bring the layer's operands, or their product, to the scale of
// its result. Always returns true for convolutions, which have rules of their own.
bool HasFactors(const Layer& layer) {
  if (!layer.Is<ElementWiseMulLayer, ChannelWiseMulLayer, SquareLayer>()) return CanRescale(layer);

  const Shape &input = layer.GetInput(0)->shape, &result = layer.GetOutput()->shape;
  if (!result.IsQuantized()) return true;

  if (layer.Is<SquareLayer>()) {
    const double factor = double{input.GetScale()} * input.GetScale() / result.GetScale();
    return QuantizeMultiplier(factor, GetHiddenShift(input.type)).multiplier != 0;
  }
  return AreScalesSupported(input, layer.GetInput(1)->shape, result, /*isProduct=*/true);
}

void Check(const ActivationBase&, LayerReport& report) { CheckElements(report); }

// Records in `report` why the accelerator can't compute a hyperbolic tangent, if it can't. It
// limits how much finer the scale of the result may be than that of the input.
void Check(const TanhLayer&, LayerReport& report) {
  CheckElements(report);
  const auto getScale = [](const Shape& shape) {
    return shape.IsQuantized() ? shape.GetScale() : 1.0f;
  };

  constexpr float kMaxRatio = 842;
  report.Need(getScale(report.input) / getScale(report.output) <= kMaxRatio,
              "The output scales of TanH is too small. (inScale / outScale) should < 842");
}

void Check(const ClipLayer&, LayerReport& report) {
  CheckElements(report);
  report.Need(report.input == report.output,
              "input1 and output should have same zero-point and scale.");
}

void Check(const EluLayer& layer, LayerReport& report) {
  report.NeedBatchBelow256(layer.GetInput(0));
  report.Need(layer.alpha == 1.0f, "Alpha should be 1.0");
}

// Records in `report` why the accelerator can't compute a PReLU, if it can't. A PReLU multiplies
// negative numbers by `alpha`, which has one value for each channel, or a single one.
void Check(const PReluLayer& layer, LayerReport& report) {
  CheckElements(report);
  report.Need(report.output.type == report.input.type,
              "input and output should have the same data type");

  const Tensor& alpha = *layer.GetInput(1);
  report.Need(alpha.IsConstant(), "alpha should be a constant tensor");
  report.Need(HasSingleElement(alpha.shape) || alpha.shape.GetNumElements64() == alpha.shape.Back(),
              "the size of alpha should be equal to its channel size");
}

// Records in `report` why the accelerator can't compute a function of one operand, such as a square
// root, if it can't.
void Check(const UnaryMathBase& layer, LayerReport& report) {
  if (layer.Is<ExpLayer, RecipLayer, SqrtLayer, RSqrtLayer>() &&
      !report.Need(report.target >= TargetId::ZUNA_2_0, "Only supported by ZUNA 2.0 and later")) {
    return;
  }
  if (!layer.Is<RSqrtLayer>()) report.NeedSameBitWidth();
  report.NeedBatchBelow256(layer.GetInput(0));
}

// Rejects the layer, which computes powers, if its exponent isn't a constant integer or, before
// ZUNA 2.0, if it is negative. Multiplications replace the layer and, if the exponent is negative,
// a reciprocal, which older versions can't compute.
void Check(const PowLayer& layer, LayerReport& report) {
  constexpr uint32_t kExponent = 1;  // operand
  report.NeedBatchBelow256(layer.GetInput(0));

  const Constant* constant = AsConstant(layer.GetInput(kExponent));
  const auto exponents = constant ? ReadNumbers(*constant) : std::nullopt;
  if (!report.Need(exponents.has_value(), "ZUNA only supports constant exponent in Pow layer.")) {
    return;
  }

  const float exponent = exponents->front();
  report.Need(std::trunc(exponent) == exponent, "ZUNA only accepts integer exponent.");
  const auto integer = SaturatingCast<int32_t>(exponent);
  report.Need(integer >= 0 || report.target >= TargetId::ZUNA_2_0,
              "Cannot support exp < 0. Now got {}", integer);
}

void Check(const ChannelWiseBase& layer, LayerReport& report) {
  CheckElements(report);
  if (layer.Is<ChannelWiseAddLayer>()) {
    CheckScales(report.input, layer.GetInput(1)->shape, report);
  }
}

// Records in `report` why the accelerator can't run an operation of two tensors, such as an
// addition, if it can't.
void Check(const ElementWiseBase& layer, LayerReport& report) {
  const Tensor &first = *layer.GetFirstInput(), &second = *layer.GetSecondInput();
  report.NeedSameBitWidth();
  report.NeedBatchBelow256({&first, &second});

  // The scales of a maximum's or minimum's operands needn't be checked here: RequantizationPass
  // makes them equal.
  if (layer.Is<ElementWiseDivLayer>()) {
    report.Need(report.target >= TargetId::ZUNA_2_0 || second.IsConstant(),
                "input2 should be a constant tensor");
    report.Need(IsDivisorSupported(layer), "Invalid 2nd constant input for Div");
  } else if (!layer.Is<ElementWiseMaxLayer, ElementWiseMinLayer>()) {
    CheckScales(first.shape, second.shape, report,
                /*isProduct=*/layer.Is<ElementWiseMulLayer>());
  }

  report.Need(AreExtentsCompatible(layer, report.target),
              "Dimensions of input1 and input2 should be equal or compatible.");
}

void Check(const CastLayer& layer, LayerReport& report) {
  report.NeedBatchBelow256(layer.GetInput(0));
  report.Need(!IsFloat(report.input.type), "Cannot convert from floating-point type");
  report.Need(!IsFloat(report.output.type), "Cannot convert to floating-point type");
  report.Need(GetDataTypeSize(report.input.type) == GetDataTypeSize(report.output.type),
              "Cannot convert between types with different sizes");
}

void Check(const StoreLayer&, LayerReport& report) {
  report.NeedSameBitWidth();
  report.NeedBatchBelow256({});
}

void CheckAlways(const DequantizeLayer& layer, LayerReport& report) {
  CheckNotPerChannel(layer, report);
}

// Rejects a conversion from one quantisation to another that the accelerator can't make.
void CheckAlways(const RequantizeLayer& layer, LayerReport& report) {
  CheckNotPerChannel(layer, report);
  report.Need(!ChangesSign(layer),
              "RequantizeLayer doesn't support UInt8 -> Int8, or Int8 -> UInt8");
  // Before ZUNA 2.0, only the element-wise stage can multiply by 1 or more, not a convolution. So
  // it must be able to hold the factor between the scales.
  report.Need(report.target >= TargetId::ZUNA_2_0 || CanRescale(layer),
              "Quantization scale settings violate ZUNA constraint.");
}

}  // namespace quiren::zuna::V1_X
