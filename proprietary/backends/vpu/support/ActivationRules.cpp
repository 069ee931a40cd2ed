#include <algorithm>

#include "proprietary/backends/vpu/FixedPoint.h"
#include "proprietary/backends/vpu/support/Rules.h"

namespace quiren::vpu {

using namespace qir;

namespace {

void CheckRelu(LayerReport& report) {
  report.Need8Bit({&report.GetOutput(), &report.GetInput()});
  report.NeedSameQuantisation();
}

}  // namespace

void Check(const ReLULayer&, LayerReport& report) { CheckRelu(report); }
void Check(const ReLU1Layer&, LayerReport& report) { CheckRelu(report); }
void Check(const ReLU6Layer&, LayerReport& report) { CheckRelu(report); }

void Check(const SigmoidLayer&, LayerReport& report) {
  report.Need8Bit({&report.GetOutput(), &report.GetInput()});
  report.NeedQuantisation(report.GetOutput(), "output", 1.0f / 256, /*zeroPointOfUInt8=*/0);
}

void Check(const TanhLayer&, LayerReport& report) {
  report.Need8Bit({&report.GetOutput(), &report.GetInput()});
  report.NeedQuantisation(report.GetOutput(), "output", 1.0f / 128, /*zeroPointOfUInt8=*/128);
}

void Check(const HardSwishLayer&, LayerReport& report) {
  report.Need8Bit({&report.GetInput(), &report.GetOutput()});
  report.NeedSameExtents();
}

// Adds to `report` why the DSP can't compute the layer, if it can't. A PReLU multiplies negative
// elements by `alpha`. Callers know the texts of the reasons, so they stay as they are, even where
// they quote conditions that this code doesn't have.
void Check(const PReluLayer& layer, LayerReport& report) {
  enum Operand : uint32_t { kInput, kAlpha };
  const Shape& input = report.GetInput(kInput);
  const Shape& alpha = report.GetInput(kAlpha);
  const Shape& output = report.GetOutput();
  report.Need8Bit({&output, &input, &alpha});
  report.Need(AsConstant(layer.GetInput(kAlpha)),
              "qir::isa<qir::Constant>(alpha) alpha should be a constant tensor.");
  report.Need(HasSingleElement(alpha) || alpha.GetNumElements64() == alpha.Back(),
              "alpha->GetSize() == alpha->GetShape().GetSizeOfLastDim() "
              "the size of alpha should be equal to its channel size.");

  // The DSP converts the products to the scale of the result. The factor for that must be below 1,
  // and its shift at most 31 bits.
  if (!output.IsQuantized()) return;
  report.Need(double{input.GetScale()} * alpha.GetScale() < output.GetScale(),
              "inputScale * alphaScale < outputScale "
              "inputScale * alphaScale need to be smaller than outputScale.");
  const auto factor =
      QuantizeConvolutionMultiplier(alpha.GetScale(), input.GetScale(), output.GetScale());
  report.Need(factor && factor->shift <= 31,
              "shift <= 31 (inputScale * alphaScale / outputScale) is too small.");
}

// Adds to `report` why the DSP can't compute the softmax, if it can't.
void Check(const SoftMaxLayer& layer, LayerReport& report) {
  const Shape& input = report.GetInput();
  const Shape& output = report.GetOutput();
  const uint32_t rank = output.GetRank();
  report.Need8BitOrFloat16({&output, &input});
  if (output.type == DataType::Float16) {
    report.Need(rank == 2 || rank == 4,
                "2 == qir.GetShape().GetRank() || 4 == qir.GetShape().GetRank() "
                "SoftMax only support 2D or 4D tensor");
  }

  // The DSP's command has no scale and no zero point for the result: the DSP always uses these. For
  // Int8, the zero point is -128, which a symmetric type can't have.
  report.Need(output.type != DataType::Int8Symmetric, "unsupported data type: {}", output.type);
  report.NeedQuantisation(output, "output", 1.0f / 256, /*zeroPointOfUInt8=*/0);
  if (!report.IsSupported()) return;
  report.Need(rank != 4 || layer.axis != 0,
              "axis != 0 SoftMax cannot support axis for batch dimension.");
  report.Need(layer.axis < rank,
              "axis < qir.GetShape().GetRank() SoftMax axis should be smaller than rank.");
  report.Need(layer.beta > 0, "beta > 0.0f SoftMax beta must be positive.");

  // The factor that converts 8-bit elements to the DSP's fixed-point numbers must be above 1.
  if (!report.IsSupported() || !output.IsQuantized()) return;
  constexpr int kFractionBits = 26;  // of these numbers
  report.Need(double{layer.beta} * input.GetScale() * (1 << kFractionBits) > 1,
              "inputBetaMultiplier > 1 Softmax failed quantization.");
}

}  // namespace quiren::vpu
