// What takes each pixel from those around it.

#include <algorithm>
#include <cstdlib>

#include "host/xrp/dsp/cv/CvOperations.h"
#include "host/xrp/dsp/cv/Weights.h"

namespace quiren::host::xrp {
namespace {

// Writes choose(pixels) for the window around each pixel.
template <class Params, class F>
void DrawChosen(const Params& params, const Call& call, Border border, F&& choose) {
  const Kernel kernel = ToKernel(params.kernelType);
  const Element element = OfSize(params.elemSize);
  const int64_t size = kernel.size(), radius = kernel.radius();
  const Plane source = Read(call, 0, Source(params, element), radius, border);
  std::vector<double> pixels(size * size);
  Draw(call, 0, Destination(params, element), [&](int64_t x, int64_t y) {
    for (int64_t i = 0; i < size; ++i) {
      std::copy_n(source.Row(y - radius + i) + x - radius, size, &pixels[i * size]);
    }
    return choose(pixels);
  });
}

template <class F>
void DrawExtreme(const vpu::MorphologyParams& params, const Call& call, F&& choose) {
  Require(params.iterations == 0 && params.anchor_x == 0 && params.anchor_y == 0,
          "its window lies around the pixel, and it runs once");
  const double value = std::min<uint32_t>(params.borderValue, params.elemSize == 1 ? 255 : 32767);
  DrawChosen(params, call, {params.borderType, value}, choose);
}

// What each difference between two pixels weighs. The table has a straight line between two of its
// entries. For bytes they stand four differences apart; for 16 bits the first entry says how far,
// in 65536ths of an entry a difference.
std::vector<float> GetRangeWeights(const uint16_t* table, Element element) {
  const bool isWide = element == Element::kInt16;
  const double step = isWide ? table[0] / 65536.0 : 0.25;
  const auto get = [&](int i) -> double { return isWide && i == 0 ? 32768 : table[i]; };
  std::vector<float> weights(isWide ? 65536 : 256);
  for (size_t i = 0; i < weights.size(); ++i) {
    const double place = std::min(i * step, 63.0);
    const int entry = std::min(static_cast<int>(place), 62);
    weights[i] = get(entry) + (place - entry) * (get(entry + 1) - get(entry));
  }
  return weights;
}

}  // namespace

void Blur(const vpu::GaussianParams& params, const Call& call) {
  const Kernel kernel = ToKernel(params.kernelType);
  const Element element = OfSize(params.elemSize);
  const Plane source = Read(call, 0, Source(params, element), kernel.radius(), {params.borderType});
  const Plane sums = Filter(source, kernel.smooth, kernel.smooth);
  const double total = Sum(kernel.smooth) * Sum(kernel.smooth);
  Draw(call, 0, Destination(params, element),
       [&](int64_t x, int64_t y) { return sums.Row(y)[x] / total; });
}

void BoxFilter(const vpu::BoxFilterParams& params, const Call& call) {
  const Kernel kernel = ToKernel(params.kernelType);
  const bool isMean = params.srcElemSize == params.dstElemSize;
  const Element from = OfSize(params.srcElemSize);
  Require(isMean || params.srcElemSize < params.dstElemSize, "it has no narrower result");
  const Element to = isMean ? from : Element::kUInt16;
  const Plane source = Read(call, 0, Source(params, from), kernel.radius(), {params.borderType});
  const std::vector<double> ones(kernel.size(), 1);
  const Plane sums = Filter(source, ones, ones);
  const double total = isMean ? kernel.size() * kernel.size() : 1;
  Draw(call, 0, Destination(params, to),
       [&](int64_t x, int64_t y) { return sums.Row(y)[x] / total; });
}

void Median(const vpu::MedianParams& params, const Call& call) {
  DrawChosen(params, call, {}, [](std::vector<double>& pixels) {
    const auto middle = pixels.begin() + pixels.size() / 2;
    std::nth_element(pixels.begin(), middle, pixels.end());
    return *middle;
  });
}

void Dilate(const vpu::MorphologyParams& params, const Call& call) {
  DrawExtreme(params, call, std::ranges::max);
}

void Erode(const vpu::MorphologyParams& params, const Call& call) {
  DrawExtreme(params, call, std::ranges::min);
}

void BilateralFilter(const vpu::BilateralParams& params, const Call& call) {
  const int64_t size = params.kernelSize, radius = size / 2;
  Require(size == 5 || size == 9, "there is no window of this size");
  const Element element = OfSize(params.elemSize);
  const Plane source = Read(call, 0, Source(params, element), radius, {params.borderType});
  const std::vector<float> byDifference = GetRangeWeights(call.In<uint16_t>(1, 64), element);
  const uint16_t* byPlace = call.In<uint16_t>(2, size * size);
  Draw(call, 0, Destination(params, element), [&](int64_t x, int64_t y) {
    const double pixel = source.Row(y)[x];
    double sum = 0, weights = 0;
    for (int64_t i = 0; i < size; ++i) {
      const double* row = source.Row(y - radius + i) + x - radius;
      for (int64_t j = 0; j < size; ++j) {
        const double weight =
            byDifference[std::abs(static_cast<int>(row[j] - pixel))] * byPlace[i * size + j];
        sum += weight * row[j];
        weights += weight;
      }
    }
    return weights > 0 ? sum / weights : pixel;
  });
}

}  // namespace quiren::host::xrp
