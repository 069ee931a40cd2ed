#include <algorithm>
#include <cmath>

#include "common/Arithmetic.h"
#include "proprietary/backends/zuna/HiddenShift.h"
#include "proprietary/backends/zuna/OperandLimits.h"
#include "proprietary/backends/zuna/QuantizedMultiplier.h"
#include "proprietary/backends/zuna/Requantization.h"
#include "proprietary/backends/zuna/legalization/ElementWise.h"
#include "proprietary/backends/zuna/v1/support/Rules.h"
#include "qir/LayerQueries.h"
#include "qir/Numbers.h"

// Checks whether the accelerator supports functions of one or two operands, and conversions between
// types.

namespace quiren::zuna::V1_X {

using namespace qir;
using compiler::TargetId;

namespace {

// Integers are rescaled by fixed-point factors: a multiplier and a shift to the right. The
// accelerator always shifts by some bits that no command states, the hidden shift. A command can
// state up to this many further bits.
constexpr int32_t kMaxShiftInCommand = 31;

// Returns whether a command can hold the factor that brings the product of `a` and `b` to the scale
// of the result. For a factor that is too large, QuantizeMultiplier returns a multiplier of 0.
bool CanRescaleProduct(const Shape& a, const Shape& b, const Shape& result) {
  if (IsFloat(a.type) || IsFloat(result.type)) return true;

  // Calculate the factor in single precision, as the encoder does.
  const float factor = a.GetScale() * b.GetScale() / result.GetScale();
  const int32_t hiddenShift = GetHiddenShiftOfProduct(a.type);
  const QuantizedMultiplier quantized = QuantizeMultiplier(factor, hiddenShift);
  return quantized.multiplier != 0 && quantized.shift <= hiddenShift + kMaxShiftInCommand;
}

// Returns whether a command can hold the factor that brings the square of `input` to the scale of
// the result. It can hold any factor that isn't too large.
bool CanRescaleSquare(const Shape& input, const Shape& result) {
  const double factor = double{input.GetScale()} * input.GetScale() / result.GetScale();
  const bool isTooLarge = QuantizeMultiplier(factor, GetHiddenShift(input.type)).multiplier == 0;
  return !isTooLarge;
}

// To rescale the two operands of an addition or subtraction, the accelerator shifts them to the
// right by `first` and `second` bits. Returns whether the command has room for these numbers. One
// field holds the smaller number minus `hiddenShift`, the bits by which the accelerator always
// shifts. Another field holds how much larger the other number is.
bool HasRoomForShifts(int32_t first, int32_t second, int32_t hiddenShift) {
  const int32_t common = std::min(first, second) - hiddenShift;
  const int32_t difference = std::abs(first - second);
  return common <= kMaxShiftInCommand && difference <= kMaxShiftInCommand;
}

// Before the accelerator adds or subtracts two operands, it multiplies each by a factor that brings
// it to the scale of the result. Returns whether a command can hold these factors.
bool CanRescaleOperands(const Shape& a, const Shape& b, const Shape& result) {
  if (IsFloat(a.type) || IsFloat(result.type)) return true;

  const int32_t hiddenShift = GetHiddenShift(a.type);
  const auto first = QuantizeMultiplier(a.GetScale() / result.GetScale(), hiddenShift);
  const auto second = QuantizeMultiplier(b.GetScale() / result.GetScale(), hiddenShift);
  // A factor that is too large gets a multiplier of 0.
  if (first.multiplier == 0 || second.multiplier == 0) return false;
  return HasRoomForShifts(first.shift, second.shift, hiddenShift);
}

void NeedScales(LayerReport& report, bool areSupported) {
  report.Need(areSupported, "Quantization scale settings violate ZUNA constraint.");
}

// Checks what most element-wise layers need: tensors of the same element size, and a small batch.
void CheckElements(LayerReport& report) {
  report.NeedSameBitWidth();
  report.NeedBatchBelow256(report.layer.GetInput(0));
}

// Returns whether the extents of the two operands suit each other. Normally, this means that one
// operand can be repeated to the extents of the other one. But if only one operand has a dynamic
// batch, the number of repetitions is unknown. In this case, the other operand must have a single
// value or one for each channel, and the accelerator must have a channel-wise command for the
// layer.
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

// Returns whether a command can hold the factors that bring the layer's operands, or their product,
// to the scale of the result.
bool HasSupportedScales(const Layer& layer) {
  if (layer.Is<ConvolutionBase>()) return true;  // these have rules of their own
  const bool isProduct = layer.Is<ElementWiseMulLayer, ChannelWiseMulLayer, SquareLayer>();
  if (!isProduct) return CanRescale(layer);

  const Shape &input = layer.GetInput(0)->shape, &result = layer.GetOutput()->shape;
  if (!result.IsQuantized()) return true;
  if (layer.Is<SquareLayer>()) return CanRescaleSquare(input, result);
  return CanRescaleProduct(input, layer.GetInput(1)->shape, result);
}

void Check(const ActivationBase&, LayerReport& report) { CheckElements(report); }

// Records in `report` why the accelerator can't compute a hyperbolic tangent, if it can't. The
// scale of the input can be at most 842 times as large as that of the result.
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

// Rejects a power if its exponent isn't a constant integer. A negative exponent also needs a
// reciprocal, which the accelerator can only compute from ZUNA 2.0 on.
void Check(const PowLayer& layer, LayerReport& report) {
  constexpr uint32_t kExponent = 1;  // operand
  report.NeedBatchBelow256(layer.GetInput(0));

  const Constant* constant = AsConstant(layer.GetInput(kExponent));
  const auto exponents = constant ? ReadNumbers(*constant) : std::nullopt;
  if (!report.Need(exponents.has_value(), "ZUNA only supports constant exponent in Pow layer.")) {
    return;
  }

  const float exponent = exponents->front();  // CheckFit rejects layers with several exponents
  report.Need(std::trunc(exponent) == exponent, "ZUNA only accepts integer exponent.");
  const auto integer = SaturatingCast<int32_t>(exponent);
  report.Need(integer >= 0 || report.target >= TargetId::ZUNA_2_0,
              "Cannot support exp < 0. Now got {}", integer);
}

void Check(const ChannelWiseBase& layer, LayerReport& report) {
  CheckElements(report);
  if (layer.Is<ChannelWiseAddLayer>()) {
    NeedScales(report, CanRescaleOperands(report.input, layer.GetInput(1)->shape, report.output));
  }
}

// Rejects a division whose divisor the accelerator doesn't support.
static void CheckDivisor(const ElementWiseBase& division, LayerReport& report) {
  report.Need(report.target >= TargetId::ZUNA_2_0 || division.GetSecondInput()->IsConstant(),
              "input2 should be a constant tensor");
  report.Need(IsDivisorSupported(division), "Invalid 2nd constant input for Div");
}

// Rejects the layer if its command can't hold the factors that bring the operands, or their
// product, to the scale of the result.
static void CheckScales(const ElementWiseBase& layer, LayerReport& report) {
  if (layer.Is<ElementWiseDivLayer>()) return;  // other layers replace it, and are checked instead
  // RequantizationPass gives both operands of a maximum or minimum the same scale.
  if (layer.Is<ElementWiseMaxLayer, ElementWiseMinLayer>()) return;

  const Shape &first = layer.GetFirstInput()->shape, &second = layer.GetSecondInput()->shape;
  const bool isProduct = layer.Is<ElementWiseMulLayer>();
  NeedScales(report, isProduct ? CanRescaleProduct(first, second, report.output)
                               : CanRescaleOperands(first, second, report.output));
}

// Rejects an operation of two tensors, such as an addition, if the accelerator can't run it.
void Check(const ElementWiseBase& layer, LayerReport& report) {
  report.NeedSameBitWidth();
  report.NeedBatchBelow256({layer.GetFirstInput(), layer.GetSecondInput()});
  if (layer.Is<ElementWiseDivLayer>()) CheckDivisor(layer, report);
  CheckScales(layer, report);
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

void Check(const DequantizeLayer& layer, LayerReport& report) { CheckNotPerChannel(layer, report); }

// Rejects a conversion from one quantisation to another that the accelerator can't make.
void Check(const RequantizeLayer& layer, LayerReport& report) {
  CheckNotPerChannel(layer, report);
  report.Need(!ChangesSign(layer),
              "RequantizeLayer doesn't support UInt8 -> Int8, or Int8 -> UInt8");
  // The layer multiplies by input scale / result scale. Before ZUNA 2.0, a convolution can't do
  // this if the factor is 1 or more, but the element-wise stage can. So check that the factor isn't
  // too large for the element-wise stage.
  report.Need(report.target >= TargetId::ZUNA_2_0 || CanRescale(layer),
              "Quantization scale settings violate ZUNA constraint.");
}

}  // namespace quiren::zuna::V1_X
