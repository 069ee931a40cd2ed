#include <algorithm>

#include "proprietary/backends/vpu/FixedPoint.h"
#include "proprietary/backends/vpu/support/Rules.h"

namespace quiren::vpu {

using namespace qir;

namespace {

void CheckRelu(LayerReport& report) {
  report.NeedBytes({&report.GetOutput(), &report.GetInput()});
  report.NeedSameQuantisation();
}

}  // namespace

void Check(const ReLULayer&, LayerReport& report) { CheckRelu(report); }
void Check(const ReLU1Layer&, LayerReport& report) { CheckRelu(report); }
void Check(const ReLU6Layer&, LayerReport& report) { CheckRelu(report); }

void Check(const SigmoidLayer&, LayerReport& report) {
  report.NeedBytes({&report.GetOutput(), &report.GetInput()});
  report.NeedQuantisation(report.GetOutput(), "output", 1.0f / 256, 0);
}

void Check(const TanhLayer&, LayerReport& report) {
  report.NeedBytes({&report.GetOutput(), &report.GetInput()});
  report.NeedQuantisation(report.GetOutput(), "output", 1.0f / 128, 128);
}

void Check(const HardSwishLayer&, LayerReport& report) {
  report.NeedBytes({&report.GetInput(), &report.GetOutput()});
  report.NeedSameExtents();
}

void Check(const PReluLayer& layer, LayerReport& report) {
  const Shape& input = report.GetInput();
  const Shape& alpha = report.GetInput(1);
  const Shape& output = report.GetOutput();
  report.NeedBytes({&output, &input, &alpha});
  report.Need(AsConstant(layer.GetInput(1)),
              "qir::isa<qir::Constant>(alpha) alpha should be a constant tensor.");
  report.Need(HasSingleElement(alpha) || alpha.GetNumElements64() == alpha.Back(),
              "alpha->GetSize() == alpha->GetShape().GetSizeOfLastDim() "
              "the size of alpha should be equal to its channel size.");
  if (!output.IsQuantized()) return;
  report.Need(double{input.GetScale()} * alpha.GetScale() < output.GetScale(),
              "inputScale * alphaScale < outputScale "
              "inputScale * alphaScale need to be smaller than outputScale.");
  const auto factor =
      QuantizeConvolutionMultiplier(alpha.GetScale(), input.GetScale(), output.GetScale());
  report.Need(factor && factor->shift <= 31,
              "shift <= 31 (inputScale * alphaScale / outputScale) is too small.");
}

void Check(const SoftMaxLayer& layer, LayerReport& report) {
  const Shape& input = report.GetInput();
  const Shape& output = report.GetOutput();
  const uint32_t rank = output.GetRank();
  report.NeedBytesOrHalves({&output, &input});
  if (output.type == DataType::Float16) {
    report.Need(rank == 2 || rank == 4,
                "2 == qir.GetShape().GetRank() || 4 == qir.GetShape().GetRank() "
                "SoftMax only support 2D or 4D tensor");
  }
  // The record doesn't say how the result is quantised, nor that it has no zero point.
  report.Need(output.type != DataType::Int8Symmetric, "unsupported data type: {}", output.type);
  report.NeedQuantisation(output, "output", 1.0f / 256, 0);
  if (!report.IsSupported()) return;
  report.Need(rank != 4 || layer.axis != 0,
              "axis != 0 SoftMax cannot support axis for batch dimension.");
  report.Need(layer.axis < rank,
              "axis < qir.GetShape().GetRank() SoftMax axis should be smaller than rank.");
  report.Need(layer.beta > 0, "beta > 0.0f SoftMax beta must be positive.");
  if (!report.IsSupported() || !output.IsQuantized()) return;
  report.Need(double{layer.beta} * input.GetScale() * (1 << 26) > 1,
              "inputBetaMultiplier > 1 Softmax failed quantization.");
}

}  // namespace quiren::vpu
