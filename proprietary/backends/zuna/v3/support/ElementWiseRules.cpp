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

void NeedFactorOfFirst(LayerReport& report) {
  if (report.in.IsQuantized() && report.out.IsQuantized())
    report.NeedFactor(report.in.GetScale() / report.out.GetScale());
}

// What most activations need.
void CheckActivation(LayerReport& report) {
  report.NeedSameBitWidth();
  NeedFactorOfFirst(report);
}

// The second operand is read like the first.
void NeedOperandsAlike(const Shape& a, const Shape& b, LayerReport& report) {
  report.Need(GetElementByteSize(a.type) == GetElementByteSize(b.type) &&
                  IsFloat(a.type) == IsFloat(b.type) &&
                  IsUnsignedInteger(a.type) == IsUnsignedInteger(b.type),
              "input1 and input2 should have the same data type size and sign");
}

// Both operands get a factor; what they have in common of their shifts comes behind the sum.
bool AreSumFactorsSupported(const Shape& a, const Shape& b, const Shape& result) {
  const auto hidden = GetElwHWHiddenShift(result.type, /*isProduct=*/false);
  const auto split = [&](const Shape& operand) {
    return GetElwMultiplierAndShifts(result.type, operand.GetScale() / result.GetScale(),
                                     /*isProduct=*/false);
  };
  const QuantizedMultiplier first = split(a), second = split(b);
  return hidden && first.multiplier != 0 && second.multiplier != 0 &&
         std::abs(first.shift - second.shift) < 32 &&
         std::min(first.shift, second.shift) - *hidden < 32;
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
  report.Need(getScale(report.in) / getScale(report.out) <= 842.0f,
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
    // By a constant: with its reciprocals, in a scale of their own.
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
  // Those of products are mended by a pass, and differences to be squared have steps of their own.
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

// A pass mends the factors of squares. Two functions in a row are computed in halves.
void Check(const UnaryMathBase& layer, LayerReport& report) {
  if (!layer.Is<SquareLayer, RSqrtLayer>()) NeedFactorOfFirst(report);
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

void Check(const RequantizeLayer&, LayerReport& report) { NeedFactorOfFirst(report); }

}  // namespace quiren::zuna::V3_0
