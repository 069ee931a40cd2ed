#include "proprietary/backends/vpu/FixedPoint.h"
#include "proprietary/backends/vpu/support/Rules.h"
#include "qir/LayerQueries.h"

namespace quiren::vpu {

using namespace qir;

namespace {

// Checks that at least one operand isn't a constant.
void CheckNotBothConstant(const Tensor* first, const Tensor* second, LayerReport& report) {
  report.Need(!AsConstant(first) || !AsConstant(second),
              "!qir::isa<qir::Constant>(input1) || !qir::isa<qir::Constant>(input2) "
              "both inputs are constant");
}

// Checks that the extents of both operands fit each other, and that not both are constant.
void CheckOperands(const TwoOperandLayer& layer, LayerReport& report) {
  CheckNotBothConstant(layer.GetFirstInput(), layer.GetSecondInput(), report);
  report.NeedBroadcast(layer.GetFirstInput()->shape, layer.GetSecondInput()->shape);
}

// Checks that the first operand has the extents of the result. For these layers, the DSP can't
// repeat an operand with an extent of 1.
void CheckSameExtents(LayerReport& report) {
  report.Need(report.GetInput().dims() == report.GetOutput().dims(),
              "inputShape.IsSameDim(outputShape) input and output dimensions mismatch");
}

// Rejects the layer if the DSP doesn't support its operation for the type of its operands.
void CheckOperation(const ElementWiseBase& layer, LayerReport& report) {
  const Shape& first = layer.GetFirstInput()->shape;
  if (first.type == DataType::Int32) {
    report.Reject("false unsupported element-wise int32 op");
    return;
  }

  report.Need8BitOrFloat16({&report.GetOutput(), &first, &layer.GetSecondInput()->shape});
  const bool isSumOrProduct = layer.Is<ElementWiseAddLayer, ElementWiseMulLayer>();
  if (first.type == DataType::Float16) {
    report.Need(isSumOrProduct, "false unsupported element-wise fp16 op");
    return;
  }
  report.Need(
      isSumOrProduct || layer.Is<ElementWiseMaxLayer, ElementWiseMinLayer, ElementWiseSubLayer>(),
      "false unsupported element-wise quant8 op");
}

}  // namespace

// Adds to `report` why the DSP can't compute an element-wise layer, such as an addition, if it
// can't.
void Check(const ElementWiseBase& layer, LayerReport& report) {
  CheckOperation(layer, report);
  CheckOperands(layer, report);

  // The DSP multiplies 8-bit operands as they are. For the other operations that it supports, it
  // first converts both operands to a common scale.
  const Shape& output = report.GetOutput();
  const bool needsCommonScale =
      output.IsQuantized() &&
      layer
          .Is<ElementWiseAddLayer, ElementWiseMaxLayer, ElementWiseMinLayer, ElementWiseSubLayer>();
  if (!needsCommonScale) return;

  // The common scale is twice the larger one of both scales, because the factors that convert the
  // operands to it must be below 1. The DSP must also be able to store the factor that converts the
  // result from there to the scale of the output.
  const float largerScale =
      std::max(layer.GetFirstInput()->shape.GetScale(), layer.GetSecondInput()->shape.GetScale());
  const float commonScale = 2 * largerScale;
  report.Need(QuantizeRescaling(commonScale, output.GetScale()).has_value(),
              "QuantizeMultiplierSmallerThanOne( realOutputMultiplier, &outputMultiplier, "
              "&outputShift) QuantizeMultiplierSmallerThanOne on output's multiplier fails");
}

// Adds to `report` why the DSP can't compute the division, if it can't.
void Check(const ElementWiseDivLayer& layer, LayerReport& report) {
  const Shape& first = layer.GetFirstInput()->shape;
  const Shape& second = layer.GetSecondInput()->shape;
  const Shape& output = report.GetOutput();
  report.Need8BitOrFloat16({&output, &first, &second});
  CheckOperands(layer, report);
  if (!output.IsQuantized()) return;
  const float factor = first.GetScale() / (second.GetScale() * output.GetScale());
  report.Need(QuantizeMultiplier(factor).has_value(),
              "QuantizeMultiplier(realMultiplier, &outputMultiplier, &outputShift) "
              "QuantizeMultiplier fails");
}

// Adds to `report` why the DSP can't compute the powers, if it can't. It supports only squares and,
// in half precision, square roots.
void Check(const PowLayer& layer, LayerReport& report) {
  const DataType type = report.GetInput().type;
  CheckSameExtents(report);
  report.Need8BitOrFloat16({&report.GetInput(), &report.GetOutput()});
  constexpr uint32_t kExponent = 1;
  const Constant* exponent = AsConstant(layer.GetInput(kExponent));
  if (!report.Need(exponent, "false VPU only supports constant exponent in Pow layer.")) return;

  // Which exponents are supported depends on the type, and on whether the DSP has an FPU.
  const bool isSquare = HasOnlyValue(*exponent, 2);
  if (!report.hasFpu) {
    report.Need(isSquare, "IsValue(*expConst, 2.f) VPU only supports exponent = 2.f");
  } else if (type == DataType::Float16) {
    report.Need(isSquare || HasOnlyValue(*exponent, 0.5),
                "IsValue(*expConst, 0.5) || IsValue(*expConst, 2.f) "
                "VPU can only support exponent value = 0.5f, or 2.f");
  } else if (IsAsymmetric(type)) {
    report.Need(isSquare, "IsValue(*expConst, 2.f) VPU can only support exponent exponent 2.f");
  } else {
    report.Reject("false VPU only supports FP16/Asym Int8/Asym UInt8 in Pow layer.");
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
