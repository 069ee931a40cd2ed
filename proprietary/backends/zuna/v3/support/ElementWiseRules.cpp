#include <cmath>

#include "proprietary/backends/zuna/ElementSize.h"
#include "proprietary/backends/zuna/OperandLimits.h"
#include "proprietary/backends/zuna/v3/ElementWiseMultiplier.h"
#include "proprietary/backends/zuna/v3/support/Rules.h"
#include "qir/Numbers.h"

// Functions of one or two operands, and conversions between types.

namespace quiren::zuna::V3_0 {

using namespace qir;

namespace {

void NeedRescaling(LayerReport& report) {
  if (report.in.IsQuantized() && report.out.IsQuantized())
    report.NeedFactor(report.in.GetScale() / report.out.GetScale());
}

// For activation functions whose result can have another scale than the input.
void CheckActivation(LayerReport& report) {
  report.NeedSameBitWidth();
  NeedRescaling(report);
}

// The engine reads both operands in the same way.
void NeedOperandsAlike(const Shape& first, const Shape& second, LayerReport& report) {
  report.Need(GetElementByteSize(first.type) == GetElementByteSize(second.type) &&
                  IsFloat(first.type) == IsFloat(second.type) &&
                  IsUnsignedInteger(first.type) == IsUnsignedInteger(second.type),
              "input1 and input2 should have the same data type size and sign");
}

// Returns whether the engine can rescale both operands of a sum. Each has a factor of its own. The
// bits by which both are shifted are shifted behind the sum, and the command has five bits for
// these, and for the difference.
bool AreSumFactorsSupported(const Shape& first, const Shape& second, const Shape& result) {
  constexpr int32_t kShiftLimit = 32;
  const auto hidden = GetElwHWHiddenShift(result.type, /*isProduct=*/false);
  const auto getFactor = [&](const Shape& operand) {
    return GetElwMultiplierAndShifts(result.type, operand.GetScale() / result.GetScale(),
                                     /*isProduct=*/false);
  };
  const QuantizedMultiplier firstFactor = getFactor(first), secondFactor = getFactor(second);
  return hidden && firstFactor.multiplier != 0 && secondFactor.multiplier != 0 &&
         std::abs(firstFactor.shift - secondFactor.shift) < kShiftLimit &&
         std::min(firstFactor.shift, secondFactor.shift) - *hidden < kShiftLimit;
}

constexpr const char kUnsupportedProduct[] = "Act1 shift exceeds range of ZUNA command field";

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
  report.Need(getScale(report.in) / getScale(report.out) <= kMaxFactor,
              "The output scales of TanH is too small. (inScale / outScale) should < 842");
}

void Check(const ClipLayer&, LayerReport& report) {
  CheckActivation(report);
  report.Need(report.in == report.out, "input1 and output should have same zero-point and scale.");
}

void Check(const PReluLayer& layer, LayerReport& report) {
  const Tensor& alpha = *layer.GetInput(1);
  report.Need(alpha.IsConstant(), "alpha should be a constant tensor");
  report.Need(HasSingleElement(alpha.shape) || alpha.shape.GetNumElements64() == alpha.shape.Back(),
              "alpha should be a scalar or a 1-D tensor");
}

void Check(const ElementWiseBase& layer, LayerReport& report) {
  const Shape &first = layer.GetFirstInput()->shape, &second = layer.GetSecondInput()->shape;
  report.Need(GetBroadcastMultiples(first, second) || GetBroadcastMultiples(second, first),
              "Dimensions of input1 and input2 should be equal or compatible.");
  NeedOperandsAlike(first, second, report);
  if (layer.Is<ElementWiseDivLayer>()) {
    if (!report.Need(IsDivisorSupported(layer), "Invalid 2nd constant input for Div")) return;
    // A division by a constant becomes a multiplication by its reciprocals, which have another
    // scale.
    const auto& expansion = report.GetExpansion();
    if (!expansion || !report.in.IsQuantized()) return;
    for (const Layer& part : expansion->layers) {
      report.Need(!part.Is<ChannelWiseMulLayer, ElementWiseMulLayer>() ||
                      !part.GetOutput()->shape.IsQuantized() ||
                      IsElwRequantRepresentable(part.GetInput(0)->shape, part.GetOutput()->shape,
                                                part.GetInput(1)->shape),
                  kUnsupportedProduct);
    }
    return;
  }
  // Products needn't be checked, since a pass adds a layer that rescales them. Neither need squared
  // differences, since they become several layers.
  if (report.out.IsQuantized() && first.IsQuantized() &&
      !layer.Is<ElementWiseMulLayer, SquaredDifferenceLayer>()) {
    report.Need(AreSumFactorsSupported(first, second, report.out),
                "Act1/Act2 shift exceeds range of ZUNA command field");
  }
}

void Check(const ChannelWiseBase& layer, LayerReport& report) {
  const Shape& second = layer.GetInput(1)->shape;
  NeedOperandsAlike(report.in, second, report);
  if (!report.in.IsQuantized()) return;
  report.Need(layer.Is<ChannelWiseMulLayer>()
                  ? IsElwRequantRepresentable(report.in, report.out, second)
                  : AreSumFactorsSupported(report.in, second, report.out),
              kUnsupportedProduct);
}

// Squares needn't be checked, since a pass adds a layer that rescales them. A reciprocal square
// root becomes two functions in half precision.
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
  report.Need(!IsFloat(report.in.type), "Cannot convert from floating-point type");
  report.Need(!IsFloat(report.out.type), "Cannot convert to floating-point type");
  report.Need(GetDataTypeSize(report.in.type) == GetDataTypeSize(report.out.type),
              "Cannot convert between types with different sizes");
}

void Check(const RequantizeLayer&, LayerReport& report) { NeedRescaling(report); }

}  // namespace quiren::zuna::V3_0
