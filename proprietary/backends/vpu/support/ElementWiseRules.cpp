#include "proprietary/backends/vpu/FixedPoint.h"
#include "proprietary/backends/vpu/support/Rules.h"
#include "qir/LayerQueries.h"

namespace quiren::vpu {

using namespace qir;

namespace {

void CheckNotBothConstant(const Tensor* first, const Tensor* second, LayerReport& report) {
  report.Need(!AsConstant(first) || !AsConstant(second),
              "!qir::isa<qir::Constant>(input1) || !qir::isa<qir::Constant>(input2) "
              "both inputs are constant");
}

void CheckOperands(const TwoOperandLayer& layer, LayerReport& report) {
  CheckNotBothConstant(layer.GetFirstInput(), layer.GetSecondInput(), report);
  report.NeedBroadcast(layer.GetFirstInput()->shape, layer.GetSecondInput()->shape);
}

// Operand and result need the same extents, so the operand can't be repeated.
void CheckSameExtents(LayerReport& report) {
  report.Need(report.GetInput().dims() == report.GetOutput().dims(),
              "inputShape.IsSameDim(outputShape) input and output dimensions mismatch");
}

}  // namespace

void Check(const ElementWiseBase& layer, LayerReport& report) {
  const Shape& first = layer.GetFirstInput()->shape;
  const Shape& second = layer.GetSecondInput()->shape;
  const Shape& output = report.GetOutput();
  const bool isSum = layer.Is<ElementWiseAddLayer>(), isProduct = layer.Is<ElementWiseMulLayer>();
  // For these, the DSP brings both operands to a scale of twice the larger one.
  const bool needsCommonScale =
      isSum || layer.Is<ElementWiseMaxLayer, ElementWiseMinLayer, ElementWiseSubLayer>();
  if (first.type == DataType::Int32) {
    report.Reject("false unsupported element-wise int32 op");
  } else {
    report.Need8BitOrFloat16({&output, &first, &second});
    if (first.type == DataType::Float16) {
      report.Need(isSum || isProduct, "false unsupported element-wise fp16 op");
    } else {
      report.Need(needsCommonScale || isProduct, "false unsupported element-wise quant8 op");
    }
  }
  CheckOperands(layer, report);
  if (!output.IsQuantized() || !needsCommonScale) return;
  const float common = 2 * std::max(first.GetScale(), second.GetScale());
  report.Need(QuantizeRescaling(common, output.GetScale()).has_value(),
              "QuantizeMultiplierSmallerThanOne( realOutputMultiplier, &outputMultiplier, "
              "&outputShift) QuantizeMultiplierSmallerThanOne on output's multiplier fails");
}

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

void Check(const PowLayer& layer, LayerReport& report) {
  const DataType type = report.GetInput().type;
  CheckSameExtents(report);
  report.Need8BitOrFloat16({&report.GetInput(), &report.GetOutput()});
  constexpr uint32_t kExponent = 1;
  const Constant* exponent = AsConstant(layer.GetInput(kExponent));
  if (!report.Need(exponent, "false VPU only supports constant exponent in Pow layer.")) return;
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
