#include <cmath>

#include "proprietary/backends/zuna/ElementSize.h"
#include "proprietary/backends/zuna/OperandLimits.h"
#include "proprietary/backends/zuna/v3/ElementWiseMultiplier.h"
#include "proprietary/backends/zuna/v3/support/Rules.h"
#include "qir/Numbers.h"

// Rules for functions of one or two operands, and for conversions between types.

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

// Rejects the layer if the numbers of its operands differ in size or sign, or if only one operand
// has floats, because the engine reads both in the same way.
void NeedOperandsAlike(const Shape& first, const Shape& second, LayerReport& report) {
  report.Need(GetElementByteSize(first.type) == GetElementByteSize(second.type) &&
                  IsFloat(first.type) == IsFloat(second.type) &&
                  IsUnsignedInteger(first.type) == IsUnsignedInteger(second.type),
              "input1 and input2 should have the same data type size and sign");
}

// Returns whether the engine can bring both operands of a sum to the scale of the result. It
// multiplies each of them, and shifts them to the right. The command holds the smaller shift, and
// the difference between both, in five bits each.
bool AreSumFactorsSupported(const Shape& first, const Shape& second, const Shape& result) {
  constexpr int32_t kShiftLimit = 32;
  // The engine always shifts its results by this many bits, in addition to the shift in the
  // command.
  const auto hiddenShift = GetElwHWHiddenShift(result.type, /*isProduct=*/false);
  const auto getFactor = [&](const Shape& operand) {
    return GetElwMultiplierAndShifts(result.type, operand.GetScale() / result.GetScale(),
                                     /*isProduct=*/false);
  };
  const QuantizedMultiplier firstFactor = getFactor(first), secondFactor = getFactor(second);
  return hiddenShift && firstFactor.multiplier != 0 && secondFactor.multiplier != 0 &&
         std::abs(firstFactor.shift - secondFactor.shift) < kShiftLimit &&
         std::min(firstFactor.shift, secondFactor.shift) - *hiddenShift < kShiftLimit;
}

constexpr const char kUnsupportedProduct[] = "Act1 shift exceeds range of ZUNA command field";

// Checks whether ZUNA 3.0 can run a division. The compiler replaces a division by a constant by a
// multiplication with its reciprocals. These have a scale of their own, which the engine must
// support. `Need` records the text as a reason against the layer if its condition is false.
void CheckDivision(const ElementWiseBase& layer, LayerReport& report) {
  if (!report.Need(IsDivisorSupported(layer), "Invalid 2nd constant input for Div")) return;
  const auto& expansion = report.GetExpansion();  // the layers that replace the division
  if (!expansion || !report.input.IsQuantized()) return;
  for (const Layer& part : expansion->layers) {
    const bool isQuantizedProduct = part.Is<ChannelWiseMulLayer, ElementWiseMulLayer>() &&
                                    part.GetOutput()->shape.IsQuantized();
    if (!isQuantizedProduct) continue;
    report.Need(IsElwRequantRepresentable(part.GetInput(0)->shape, part.GetOutput()->shape,
                                          part.GetInput(1)->shape),
                kUnsupportedProduct);
  }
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

// Checks whether ZUNA 3.0 can run an operation on two tensors, such as a sum or a quotient. `Need`
// records the text as a reason against it if its condition is false.
void Check(const ElementWiseBase& layer, LayerReport& report) {
  const Shape &first = layer.GetFirstInput()->shape, &second = layer.GetSecondInput()->shape;
  // One tensor can be smaller, if it gets the extents of the other one by being repeated.
  report.Need(GetBroadcastMultiples(first, second) || GetBroadcastMultiples(second, first),
              "Dimensions of input1 and input2 should be equal or compatible.");
  NeedOperandsAlike(first, second, report);
  if (layer.Is<ElementWiseDivLayer>()) return CheckDivision(layer, report);

  // The engine must be able to bring both operands to the scale of the result. Products don't need
  // this check, because a pass adds a layer that rescales them. Squared differences don't need it
  // either, because several layers replace them.
  const bool needsFactors = !layer.Is<ElementWiseMulLayer, SquaredDifferenceLayer>();
  if (needsFactors && report.output.IsQuantized() && first.IsQuantized()) {
    report.Need(AreSumFactorsSupported(first, second, report.output),
                "Act1/Act2 shift exceeds range of ZUNA command field");
  }
}

void Check(const ChannelWiseBase& layer, LayerReport& report) {
  const Shape& second = layer.GetInput(1)->shape;
  NeedOperandsAlike(report.input, second, report);
  if (!report.input.IsQuantized()) return;
  report.Need(layer.Is<ChannelWiseMulLayer>()
                  ? IsElwRequantRepresentable(report.input, report.output, second)
                  : AreSumFactorsSupported(report.input, second, report.output),
              kUnsupportedProduct);
}

// Checks functions of one tensor. Squares don't need this check, because a pass adds a layer that
// rescales them. A reciprocal square root doesn't need it either, because two functions in half
// precision replace it.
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
