#include "proprietary/backends/vpu/support/Rules.h"

namespace quiren::vpu {

using namespace qir;

namespace {

void CheckNotBothConstant(const Tensor* first, const Tensor* second, LayerReport& report) {
  report.Need(!AsConstant(first) || !AsConstant(second),
              "!qir::isa<qir::Constant>(input1) || !qir::isa<qir::Constant>(input2) "
              "both inputs are constant");
}

}  // namespace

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
  report.NeedBytesOrHalves({&report.GetInput(), &report.GetOutput()});
}

void Check(const RSqrtLayer&, LayerReport& report) {
  report.NeedBytesOrHalves({&report.GetInput(), &report.GetOutput()});
}

void Check(const SquareLayer&, LayerReport& report) {
  report.NeedBytesOrHalves({&report.GetOutput(), &report.GetInput()});
}

void Check(const SelectLayer& layer, LayerReport& report) {
  report.NeedBytes({&report.GetInput(0), &report.GetInput(1), &report.GetOutput()});
  report.NeedType(report.GetInput(2), {DataType::Boolean});
  CheckNotBothConstant(layer.GetInput(0), layer.GetInput(1), report);
  report.Need(report.GetInput().dims() == report.GetOutput().dims(),
              "inputShape.IsSameDim(outputShape) input and output dimensions mismatch");
}

}  // namespace quiren::vpu
