// Operations that compute each pixel from the same pixel of their inputs.

#include <cmath>

#include "host/xrp/dsp/cv/CvOperations.h"
#include "host/xrp/dsp/cv/Image.h"

namespace quiren::host::xrp {
namespace {

// Writes f(difference) for the difference between each two pixels of the inputs.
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
  const Element element = ElementOfSize(params.elemSize);
  WriteDifferences(params, call, element, element, element, [](double x) { return std::abs(x); });
}

void Subtract(const vpu::SubtractParams& params, const Call& call) {
  WriteDifferences(params, call, ToElement(params.src0_kernelType),
                   ToElement(params.src1_kernelType), ToElement(params.dstKernelType),
                   [](double x) { return x; });
}

void Threshold(const vpu::ThresholdParams& params, const Call& call) {
  constexpr uint8_t kToZero = 2;
  Require(params.thresholdType == kToZero, "there is no such threshold");
  const Plane source =
      ReadImage(call, 0, GetSourceLayout(params, ElementOfSize(params.srcElemSize)));
  const double threshold = params.threshold;
  WriteImage(call, 0, GetDestinationLayout(params, ElementOfSize(params.dstElemSize)),
             [&](int64_t x, int64_t y) {
               const double pixel = source.Row(y)[x];
               return pixel > threshold ? pixel : 0;
             });
}

}  // namespace quiren::host::xrp
