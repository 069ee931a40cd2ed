// What looks at each pixel by itself.

#include <cmath>

#include "host/xrp/dsp/cv/CvOperations.h"
#include "host/xrp/dsp/cv/Picture.h"

namespace quiren::host::xrp {
namespace {

template <class Params, class F>
void Combine(const Params& params, const Call& call, Element a, Element b, Element result,
             F&& combine) {
  const Plane first = Read(call, 0, {params.width, params.height, params.src0_pitch, a});
  const Plane second = Read(call, 1, {params.width, params.height, params.src1_pitch, b});
  Draw(call, 0, Destination(params, result),
       [&](int64_t x, int64_t y) { return combine(first.Row(y)[x] - second.Row(y)[x]); });
}

}  // namespace

void AbsoluteDifference(const vpu::AbsdiffParams& params, const Call& call) {
  const Element element = OfSize(params.elemSize);
  Combine(params, call, element, element, element, [](double x) { return std::abs(x); });
}

void Subtract(const vpu::SubtractParams& params, const Call& call) {
  Combine(params, call, ToElement(params.src0_kernelType), ToElement(params.src1_kernelType),
          ToElement(params.dstKernelType), [](double x) { return x; });
}

void Threshold(const vpu::ThresholdParams& params, const Call& call) {
  constexpr uint8_t kToZero = 2;
  Require(params.thresholdType == kToZero, "there is no such threshold");
  const Plane source = Read(call, 0, Source(params, OfSize(params.srcElemSize)));
  const double threshold = params.threshold;
  Draw(call, 0, Destination(params, OfSize(params.dstElemSize)), [&](int64_t x, int64_t y) {
    const double pixel = source.Row(y)[x];
    return pixel > threshold ? pixel : 0;
  });
}

}  // namespace quiren::host::xrp
