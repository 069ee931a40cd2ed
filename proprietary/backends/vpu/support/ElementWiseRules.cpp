#include "proprietary/backends/vpu/FixedPoint.h"
#include "proprietary/backends/vpu/support/Rules.h"
#include "qir/LayerQueries.h"

namespace quiren::vpu {

using namespace qir;

// Log texts: each tells why the VPU can't run a layer. Don't reword them, because users of the
// library may search the log for them. Most begin with "false" or with the condition that the layer
// doesn't meet. Functions and variables in such a condition can have other names than in this code.
namespace reason {

constexpr char kBothConstant[] =
    "!qir::isa<qir::Constant>(input1) || !qir::isa<qir::Constant>(input2) both inputs are constant";
constexpr char kExtentsDiffer[] =
    "inputShape.IsSameDim(outputShape) input and output dimensions mismatch";
constexpr char kUnsupportedForInt32[] = "false unsupported element-wise int32 op";
constexpr char kUnsupportedForFloat16[] = "false unsupported element-wise fp16 op";
constexpr char kUnsupportedFor8Bit[] = "false unsupported element-wise quant8 op";
constexpr char kOutputScaleTooSmall[] =
    "QuantizeMultiplierSmallerThanOne( realOutputMultiplier, &outputMultiplier, &outputShift) "
    "QuantizeMultiplierSmallerThanOne on output's multiplier fails";
constexpr char kUnsupportedFactor[] =
    "QuantizeMultiplier(realMultiplier, &outputMultiplier, &outputShift) QuantizeMultiplier fails";
constexpr char kExponentNotConstant[] = "false VPU only supports constant exponent in Pow layer.";
constexpr char kNotSquareWithoutFpu[] = "IsValue(*expConst, 2.f) VPU only supports exponent = 2.f";
constexpr char kNeitherSquareNorRoot[] =
    "IsValue(*expConst, 0.5) || IsValue(*expConst, 2.f) VPU can only support exponent value = "
    "0.5f, or 2.f";
constexpr char kNotSquareOf8Bit[] =
    "IsValue(*expConst, 2.f) VPU can only support exponent exponent 2.f";
constexpr char kUnsupportedPowerType[] =
    "false VPU only supports FP16/Asym Int8/Asym UInt8 in Pow layer.";

}  // namespace reason

namespace {

// Checks that `first` and `second` aren't both constant.
void CheckNotBothConstant(const Tensor* first, const Tensor* second, LayerReport& report) {
  report.Need(!AsConstant(first) || !AsConstant(second), reason::kBothConstant);
}

// Checks that the extents of both operands fit each other, and that not both are constant.
void CheckOperands(const TwoOperandLayer& layer, LayerReport& report) {
  CheckNotBothConstant(layer.GetFirstInput(), layer.GetSecondInput(), report);
  report.NeedBroadcast(layer.GetFirstInput()->shape, layer.GetSecondInput()->shape);
}

// Checks that the first operand has the extents of the result. For a PowLayer or a SelectLayer, the
// DSP can't repeat an operand with an extent of 1.
void CheckSameExtents(LayerReport& report) {
  report.Need(report.GetInput().dims() == report.GetOutput().dims(), reason::kExtentsDiffer);
}

// Rejects the layer if the DSP doesn't support its operation for the type of its operands.
void CheckOperation(const ElementWiseBase& layer, LayerReport& report) {
  const Shape& first = layer.GetFirstInput()->shape;
  if (first.type == DataType::Int32) {
    report.Reject(reason::kUnsupportedForInt32);
    return;
  }

  report.Need8BitOrFloat16({&report.GetOutput(), &first, &layer.GetSecondInput()->shape});
  const bool isSumOrProduct = layer.Is<ElementWiseAddLayer, ElementWiseMulLayer>();
  if (first.type == DataType::Float16) {
    report.Need(isSumOrProduct, reason::kUnsupportedForFloat16);
    return;
  }
  report.Need(
      isSumOrProduct || layer.Is<ElementWiseMaxLayer, ElementWiseMinLayer, ElementWiseSubLayer>(),
      reason::kUnsupportedFor8Bit);
}

// Checks that the DSP can convert the results of an 8-bit layer to the scale of the output. Before
// it computes, it converts both operands to a common scale, and the results have this scale, too.
void CheckCommonScale(const ElementWiseBase& layer, LayerReport& report) {
  const float firstScale = layer.GetFirstInput()->shape.GetScale();
  const float secondScale = layer.GetSecondInput()->shape.GetScale();

  // The common scale is twice the larger one, so that the factors for both operands are below 1.
  const float commonScale = 2 * std::max(firstScale, secondScale);
  const auto factor = QuantizeRescaling(/*from=*/commonScale, /*to=*/report.GetOutput().GetScale());
  report.Need(factor.has_value(), reason::kOutputScaleTooSmall);
}

}  // namespace

// Checks whether the DSP can compute an element-wise layer, such as an addition. If not, adds the
// reasons to `report`.
void Check(const ElementWiseBase& layer, LayerReport& report) {
  CheckOperation(layer, report);
  CheckOperands(layer, report);

  // Before the DSP adds, subtracts or compares 8-bit operands, it converts them to a common scale.
  // It multiplies operands without this conversion, so products don't need the check.
  const bool isSumOrDifference = layer.Is<ElementWiseAddLayer, ElementWiseSubLayer>();
  const bool isComparison = layer.Is<ElementWiseMaxLayer, ElementWiseMinLayer>();
  if (report.GetOutput().IsQuantized() && (isSumOrDifference || isComparison)) {
    CheckCommonScale(layer, report);
  }
}

// Adds to `report` why the DSP can't compute the division, if it can't.
void Check(const ElementWiseDivLayer& layer, LayerReport& report) {
  const Shape& first = layer.GetFirstInput()->shape;
  const Shape& second = layer.GetSecondInput()->shape;
  const Shape& output = report.GetOutput();
  report.Need8BitOrFloat16({&output, &first, &second});
  CheckOperands(layer, report);

  // The DSP must be able to store the factor that converts an 8-bit quotient to the output's scale.
  if (!output.IsQuantized()) return;
  const float factor = first.GetScale() / (second.GetScale() * output.GetScale());
  report.Need(QuantizeMultiplier(factor).has_value(), reason::kUnsupportedFactor);
}

// Adds to `report` why the DSP can't compute the powers, if it can't. It supports only squares and,
// in half precision, square roots.
void Check(const PowLayer& layer, LayerReport& report) {
  const DataType type = report.GetInput().type;
  CheckSameExtents(report);
  report.Need8BitOrFloat16({&report.GetInput(), &report.GetOutput()});
  constexpr uint32_t kExponent = 1;
  const Constant* exponent = AsConstant(layer.GetInput(kExponent));
  if (!report.Need(exponent, reason::kExponentNotConstant)) return;

  // Without an FPU, only squares are supported.
  const bool isSquare = HasOnlyValue(*exponent, 2);
  if (!report.hasFpu) {
    report.Need(isSquare, reason::kNotSquareWithoutFpu);
    return;
  }

  // With an FPU, square roots are supported, too, but only in half precision.
  if (type == DataType::Float16) {
    report.Need(isSquare || HasOnlyValue(*exponent, 0.5), reason::kNeitherSquareNorRoot);
  } else if (IsAsymmetric(type)) {
    report.Need(isSquare, reason::kNotSquareOf8Bit);
  } else {
    report.Reject(reason::kUnsupportedPowerType);
  }
}

// Adds to `report` why the DSP can't compare the two operands element by element, if it can't. One
// operand can be smaller than the other if it can be repeated.
void Check(const ComparisonBase& layer, LayerReport& report) {
  constexpr DataType kTypes[] = {DataType::Int8Symmetric, DataType::Int8Asymmetric,
                                 DataType::UInt8Asymmetric, DataType::Int32, DataType::Boolean};
  const Shape& first = layer.GetFirstInput()->shape;
  const Shape& second = layer.GetSecondInput()->shape;
  report.NeedType(first, kTypes);
  report.NeedType(second, kTypes);
  report.NeedType(report.GetOutput(), {DataType::Boolean});
  report.NeedBroadcast(first, second);
}

void Check(const SqrtLayer&, LayerReport& report) {
  report.Need8BitOrFloat16({&report.GetInput(), &report.GetOutput()});
}

void Check(const RSqrtLayer&, LayerReport& report) {
  report.Need8BitOrFloat16({&report.GetInput(), &report.GetOutput()});
}

void Check(const SquareLayer&, LayerReport& report) {
  report.Need8BitOrFloat16({&report.GetOutput(), &report.GetInput()});
}

void Check(const SelectLayer& layer, LayerReport& report) {
  enum Operand : uint32_t { kFirst, kSecond, kCondition };
  report.Need8Bit({&report.GetInput(kFirst), &report.GetInput(kSecond), &report.GetOutput()});
  report.NeedType(report.GetInput(kCondition), {DataType::Boolean});
  CheckNotBothConstant(layer.GetInput(kFirst), layer.GetInput(kSecond), report);
  CheckSameExtents(report);
}

}  // namespace quiren::vpu
