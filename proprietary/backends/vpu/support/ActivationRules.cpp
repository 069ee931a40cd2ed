#include <algorithm>

#include "proprietary/backends/vpu/FixedPoint.h"
#include "proprietary/backends/vpu/support/Rules.h"

namespace quiren::vpu {

using namespace qir;

// Log texts: each tells why the VPU can't run a layer. Don't reword them, because users of the
// library may search the log for them. Most begin with "false" or with the condition that the layer
// doesn't meet. Functions and variables in such a condition can have other names than in this code.
namespace reason {

constexpr char kAlphaNotConstant[] =
    "qir::isa<qir::Constant>(alpha) alpha should be a constant tensor.";
constexpr char kAlphaNotPerChannel[] =
    "alpha->GetSize() == alpha->GetShape().GetSizeOfLastDim() the size of alpha should be equal to "
    "its channel size.";
constexpr char kProductScaleTooLarge[] =
    "inputScale * alphaScale < outputScale inputScale * alphaScale need to be smaller than "
    "outputScale.";
constexpr char kProductScaleTooSmall[] =
    "shift <= 31 (inputScale * alphaScale / outputScale) is too small.";
constexpr char kNeither2DNor4D[] =
    "2 == qir.GetShape().GetRank() || 4 == qir.GetShape().GetRank() SoftMax only support 2D or 4D "
    "tensor";
constexpr char kAxisIsBatch[] = "axis != 0 SoftMax cannot support axis for batch dimension.";
constexpr char kAxisNotInShape[] =
    "axis < qir.GetShape().GetRank() SoftMax axis should be smaller than rank.";
constexpr char kBetaNotPositive[] = "beta > 0.0f SoftMax beta must be positive.";
constexpr char kFactorTooSmall[] = "inputBetaMultiplier > 1 Softmax failed quantization.";

}  // namespace reason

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
// elements by `alpha`.
void Check(const PReluLayer& layer, LayerReport& report) {
  enum Operand : uint32_t { kInput, kAlpha };
  const Shape& input = report.GetInput(kInput);
  const Shape& alpha = report.GetInput(kAlpha);
  const Shape& output = report.GetOutput();
  report.Need8Bit({&output, &input, &alpha});
  report.Need(AsConstant(layer.GetInput(kAlpha)), reason::kAlphaNotConstant);
  report.Need(HasSingleElement(alpha) || alpha.GetNumElements64() == alpha.Back(),
              reason::kAlphaNotPerChannel);

  // The DSP converts the products to the scale of the result. The factor for that must be below 1,
  // and its shift at most 31 bits.
  if (!output.IsQuantized()) return;
  report.Need(double{input.GetScale()} * alpha.GetScale() < output.GetScale(),
              reason::kProductScaleTooLarge);
  const auto factor =
      QuantizeConvolutionMultiplier(alpha.GetScale(), input.GetScale(), output.GetScale());
  report.Need(factor && factor->shift <= 31, reason::kProductScaleTooSmall);
}

namespace {

// Checks the types of a softmax. If the result is in half precision, also checks its rank. If the
// result has 8 bits, also checks its scale and its zero point.
void CheckTypesOfSoftmax(LayerReport& report) {
  const Shape& output = report.GetOutput();
  const uint32_t rank = output.GetRank();
  report.Need8BitOrFloat16({&output, &report.GetInput()});
  if (output.type == DataType::Float16) {
    report.Need(rank == 2 || rank == 4, reason::kNeither2DNor4D);
  }

  // Int8Symmetric always has the zero point 0, but the Int8 result of a softmax needs -128.
  report.Need(output.type != DataType::Int8Symmetric, "unsupported data type: {}", output.type);

  // The DSP always gives an 8-bit result the scale 1 / 256. The zero point is always 0 for UInt8,
  // and -128 for Int8. NeedQuantisation() gets the 0, and subtracts 128 from it for Int8.
  report.NeedQuantisation(output, "output", 1.0f / 256, /*zeroPointOfUInt8=*/0);
}

}  // namespace

// Adds to `report` why the DSP can't compute the softmax, if it can't.
void Check(const SoftMaxLayer& layer, LayerReport& report) {
  CheckTypesOfSoftmax(report);

  // If the report has a reason already, the checks below add no further ones.
  if (!report.IsSupported()) return;

  const Shape& output = report.GetOutput();
  const uint32_t rank = output.GetRank();
  report.Need(rank != 4 || layer.axis != 0, reason::kAxisIsBatch);
  report.Need(layer.axis < rank, reason::kAxisNotInShape);
  report.Need(layer.beta > 0, reason::kBetaNotPositive);

  // For 8-bit data, the DSP computes with fixed-point numbers that have 26 bits behind the point.
  // The factor that converts the elements to these numbers must be above 1.
  if (report.IsSupported() && output.IsQuantized()) {
    const double factor = double{layer.beta} * report.GetInput().GetScale() * (1 << 26);
    report.Need(factor > 1, reason::kFactorTooSmall);
  }
}

}  // namespace quiren::vpu
