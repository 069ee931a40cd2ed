// Operations of the simulated vision DSP that compute each pixel from the pixels at the same place
// in their inputs.

#include <cmath>

#include "host/xrp/dsp/cv/CvOperations.h"
#include "host/xrp/dsp/cv/Image.h"

namespace quiren::host::xrp {
namespace {

// Subtracts the second input from the first one, pixel by pixel, and writes f(difference) to the
// result. `a`, `b` and `result` are the types of their elements.
template <class Params, class F>
void WriteDifferences(const Params& params, const Call& call, Element a, Element b, Element result,
                      F&& f) {
  const Plane first = ReadImage(call, 0, {params.width, params.height, params.src0_pitch, a});
  const Plane second = ReadImage(call, 1, {params.width, params.height, params.src1_pitch, b});
  WriteImage(call, 0, GetDestinationLayout(params, result),
             [&](int64_t x, int64_t y) { return f(first.Row(y)[x] - second.Row(y)[x]); });
}

}  // namespace

void AbsoluteDifference(const vpu::AbsdiffParams& params, const Call& call) {
  const Element element = GetElementOfSize(params.elemSize);
  WriteDifferences(params, call, element, element, element, [](double x) { return std::abs(x); });
}

void Subtract(const vpu::SubtractParams& params, const Call& call) {
  WriteDifferences(params, call, ToElement(params.src0_kernelType),
                   ToElement(params.src1_kernelType), ToElement(params.dstKernelType),
                   [](double x) { return x; });
}

// Sets all pixels to 0 that aren't above a threshold.
void Threshold(const vpu::ThresholdParams& params, const Call& call) {
  constexpr uint8_t kToZero = 2;
  Require(params.thresholdType == kToZero, "there is no such threshold");
  const Plane source =
      ReadImage(call, 0, GetSourceLayout(params, GetElementOfSize(params.srcElemSize)));
  const double threshold = params.threshold;
  WriteImage(call, 0, GetDestinationLayout(params, GetElementOfSize(params.dstElemSize)),
             [&](int64_t x, int64_t y) {
               const double pixel = source.Row(y)[x];
               return pixel > threshold ? pixel : 0;
             });
}

}  // namespace quiren::host::xrp
