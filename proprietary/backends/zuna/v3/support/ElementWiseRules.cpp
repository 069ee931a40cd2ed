#include <cmath>

#include "proprietary/backends/zuna/ElementSize.h"
#include "proprietary/backends/zuna/OperandLimits.h"
#include "proprietary/backends/zuna/v3/ElementWiseMultiplier.h"
#include "proprietary/backends/zuna/v3/support/Rules.h"
#include "qir/Numbers.h"

// Rules that decide whether ZUNA 3.0 can run functions of one or two operands, and conversions
// between types.

namespace quiren::zuna::V3_0 {

using namespace qir;

namespace {

// Rejects the layer if the engine can't convert numbers from the scale of the input to that of the
// output.
void NeedRescaling(LayerReport& report) {
  if (report.input.IsQuantized() && report.output.IsQuantized())
    report.NeedFactor(report.input.GetScale() / report.output.GetScale());
}

// Checks an activation function whose result can have another scale than its input.
void CheckActivation(LayerReport& report) {
  report.NeedSameBitWidth();
  NeedRescaling(report);
}

// Rejects the layer if the types of its operands differ in signedness or in their size on the
// accelerator, or if only one of them is a float type, because the engine reads both in the same
// way.
void NeedSameNumberFormat(const Shape& first, const Shape& second, LayerReport& report) {
  report.Need(GetElementByteSize(first.type) == GetElementByteSize(second.type) &&
                  IsFloat(first.type) == IsFloat(second.type) &&
                  IsUnsignedInteger(first.type) == IsUnsignedInteger(second.type),
              "input1 and input2 should have the same data type size and sign");
}

// Returns whether the command for a sum has enough bits to shift one operand to the right by
// `first` bits, and the other one by `second` bits. The engine does this in two steps. For shifts
// of 20 and 15 bits, for example, it first shifts the one operand by 5 bits. Then it adds both
// operands, and shifts the sum by 15 bits.
bool FitShiftsIntoCommand(int32_t first, int32_t second, int32_t hiddenShift) {
  constexpr int32_t kShiftLimit = 32;  // the command has five bits for each step
  const int32_t shiftBeforeSum = std::abs(first - second);
  // The sum is shifted by the smaller one of `first` and `second`. The engine always shifts sums by
  // `hiddenShift` bits, so the command only has the number of additional bits.
  const int32_t shiftOfSum = std::min(first, second) - hiddenShift;
  return shiftBeforeSum < kShiftLimit && shiftOfSum < kShiftLimit;
}

// Returns by which integer the engine multiplies an operand of a sum, and how far it then shifts
// the product to the right, to bring the operand to the scale of the result. The multiplier is 0
// if, for instance, the factor is too large.
QuantizedMultiplier GetOperandFactor(const Shape& operand, const Shape& result) {
  return GetElwMultiplierAndShifts(result.type, operand.GetScale() / result.GetScale(),
                                   /*isProduct=*/false);
}

// Returns whether the engine can bring both operands of a sum to the scale of the result.
bool CanRescaleOperands(const Shape& first, const Shape& second, const Shape& result) {
  const auto hiddenShift = GetElwHWHiddenShift(result.type, /*isProduct=*/false);
  if (!hiddenShift) return false;  // the engine can't compute with this type
  const QuantizedMultiplier firstFactor = GetOperandFactor(first, result);
  const QuantizedMultiplier secondFactor = GetOperandFactor(second, result);
  if (firstFactor.multiplier == 0 || secondFactor.multiplier == 0) return false;
  return FitShiftsIntoCommand(firstFactor.shift, secondFactor.shift, *hiddenShift);
}

constexpr const char kShiftTooLarge[] = "Act1 shift exceeds range of ZUNA command field";

bool IsQuantizedProduct(const Layer& layer) {
  return layer.Is<ChannelWiseMulLayer, ElementWiseMulLayer>() &&
         layer.GetOutput()->shape.IsQuantized();
}

// Checks whether ZUNA 3.0 can run a division. The compiler replaces the division by other layers,
// which normally multiply by the reciprocals of the divisor. If such a product is quantized, the
// engine must be able to bring it to the scale of the result.
void CheckDivision(const ElementWiseBase& layer, LayerReport& report) {
  if (!report.Need(IsDivisorSupported(layer), "Invalid 2nd constant input for Div")) return;
  const auto& expansion = report.GetExpansion();  // the layers that replace the division
  if (!expansion || !report.input.IsQuantized()) return;
  for (const Layer& part : expansion->layers) {
    if (!IsQuantizedProduct(part)) continue;
    report.Need(IsElwRequantRepresentable(part.GetInput(0)->shape, part.GetOutput()->shape,
                                          part.GetInput(1)->shape),
                kShiftTooLarge);
  }
}

// Returns whether quantized operands must get the scale of the result before the engine combines
// them, as for sums and maxima.
bool NeedsRescaledOperands(const ElementWiseBase& layer) {
  // For a product, the engine rescales the result instead of the operands. Divisions and squared
  // differences never reach the engine: the compiler replaces them by other layers.
  return !layer.Is<ElementWiseMulLayer, ElementWiseDivLayer, SquaredDifferenceLayer>();
}

}  // namespace

void Check(const ReLULayer&, LayerReport& report) { CheckActivation(report); }
void Check(const ReLU1Layer&, LayerReport& report) { CheckActivation(report); }
void Check(const ReLU6Layer&, LayerReport& report) { CheckActivation(report); }
void Check(const SigmoidLayer&, LayerReport& report) { report.NeedSameBitWidth(); }
void Check(const HardSwishLayer&, LayerReport& report) { report.NeedSameBitWidth(); }
void Check(const StoreLayer&, LayerReport& report) { report.NeedSameBitWidth(); }

void Check(const TanhLayer&, LayerReport& report) {
  report.NeedSameBitWidth();
  const auto getScale = [](const Shape& shape) {
    return shape.IsQuantized() ? shape.GetScale() : 1.0f;
  };
  constexpr float kMaxFactor = 842;
  report.Need(getScale(report.input) / getScale(report.output) <= kMaxFactor,
              "The output scales of TanH is too small. (inScale / outScale) should < 842");
}

void Check(const ClipLayer&, LayerReport& report) {
  CheckActivation(report);
  report.Need(report.input == report.output,
              "input1 and output should have same zero-point and scale.");
}

void Check(const PReluLayer& layer, LayerReport& report) {
  const Tensor& alpha = *layer.GetInput(1);
  report.Need(alpha.IsConstant(), "alpha should be a constant tensor");
  report.Need(HasSingleElement(alpha.shape) || alpha.shape.GetNumElements64() == alpha.shape.Back(),
              "alpha should be a scalar or a 1-D tensor");
}

// Checks whether ZUNA 3.0 can run an operation on two tensors, such as a sum or a quotient.
void Check(const ElementWiseBase& layer, LayerReport& report) {
  const Shape &first = layer.GetFirstInput()->shape, &second = layer.GetSecondInput()->shape;
  report.Need(GetBroadcastMultiples(first, second) || GetBroadcastMultiples(second, first),
              "Dimensions of input1 and input2 should be equal or compatible.");
  NeedSameNumberFormat(first, second, report);

  const bool areQuantized = report.output.IsQuantized() && first.IsQuantized();
  if (layer.Is<ElementWiseDivLayer>()) {
    CheckDivision(layer, report);
  } else if (areQuantized && NeedsRescaledOperands(layer)) {
    report.Need(CanRescaleOperands(first, second, report.output),
                "Act1/Act2 shift exceeds range of ZUNA command field");
  }
}

void Check(const ChannelWiseBase& layer, LayerReport& report) {
  const Shape& second = layer.GetInput(1)->shape;
  NeedSameNumberFormat(report.input, second, report);
  if (!report.input.IsQuantized()) return;
  const bool canRescale = layer.Is<ChannelWiseMulLayer>()
                              ? IsElwRequantRepresentable(report.input, report.output, second)
                              : CanRescaleOperands(report.input, second, report.output);
  report.Need(canRescale, kShiftTooLarge);
}

// Checks functions of one tensor. Squares don't need this check, because a pass adds a layer that
// rescales them if necessary. A reciprocal square root doesn't need it either, because two other
// functions replace it, normally in half precision.
void Check(const UnaryMathBase& layer, LayerReport& report) {
  if (!layer.Is<SquareLayer, RSqrtLayer>()) NeedRescaling(report);
}

void Check(const PowLayer& layer, LayerReport& report) {
  const Constant* constant = AsConstant(layer.GetInput(1));
  const auto exponents = constant ? ReadNumbers(*constant) : std::nullopt;
  if (!report.Need(exponents.has_value(), "ZUNA only supports constant exponent in Pow layer.")) {
    return;
  }
  report.Need(std::trunc(exponents->front()) == exponents->front(),
              "ZUNA only accepts integer exponent.");
}

void Check(const CastLayer&, LayerReport& report) {
  report.Need(!IsFloat(report.input.type), "Cannot convert from floating-point type");
  report.Need(!IsFloat(report.output.type), "Cannot convert to floating-point type");
  report.Need(GetDataTypeSize(report.input.type) == GetDataTypeSize(report.output.type),
              "Cannot convert between types with different sizes");
}

void Check(const RequantizeLayer&, LayerReport& report) { NeedRescaling(report); }

}  // namespace quiren::zuna::V3_0
