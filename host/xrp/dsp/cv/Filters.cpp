// Filters: operations that compute each pixel from a window around it.

#include <algorithm>
#include <cstdlib>

#include "host/xrp/dsp/cv/CvOperations.h"
#include "host/xrp/dsp/cv/Weights.h"

namespace quiren::host::xrp {
namespace {

// Writes choose(pixels) for each pixel, where `pixels` are those of the window around it.
template <class Params, class F>
void WriteChosenPixels(const Params& params, const Call& call, Border border, F&& choose) {
  const Kernel kernel = ToKernel(params.kernelType);
  const Element element = ElementOfSize(params.elemSize);
  const int64_t size = kernel.size(), radius = kernel.radius();
  const Plane source = ReadImage(call, 0, GetSourceLayout(params, element), radius, border);
  std::vector<double> pixels(size * size);
  WriteImage(call, 0, GetDestinationLayout(params, element), [&](int64_t x, int64_t y) {
    for (int64_t i = 0; i < size; ++i) {
      std::copy_n(source.Row(y - radius + i) + x - radius, size, &pixels[i * size]);
    }
    return choose(pixels);
  });
}

// Dilates or erodes: writes the largest or the smallest pixel of each window.
template <class F>
void WriteExtremePixels(const vpu::MorphologyParams& params, const Call& call, F&& choose) {
  Require(params.iterations == 0 && params.anchor_x == 0 && params.anchor_y == 0,
          "its window lies around the pixel, and it runs once");
  const double value = std::min<uint32_t>(params.borderValue, params.elemSize == 1 ? 255 : 32767);
  WriteChosenPixels(params, call, {params.borderType, value}, choose);
}

constexpr int kRangeEntries = 64;

// Returns the weight for each difference between two pixels of a bilateral filter. `table`, an
// input of the operation, has weights for some differences, and those in between are interpolated.
// For 8-bit images its entries are for the differences 0, 4, 8 and so on. For 16-bit images the
// first entry holds no weight. It tells how far apart in the table two successive differences are,
// in 1/65536 of an entry.
std::vector<float> GetRangeWeights(const uint16_t* table, Element element) {
  const bool isWide = element == Element::kInt16;
  const double entriesPerStep = isWide ? table[0] / 65536.0 : 0.25;
  const auto getEntry = [&](int i) -> double { return isWide && i == 0 ? 32768 : table[i]; };
  std::vector<float> weights(isWide ? 65536 : 256);
  for (size_t i = 0; i < weights.size(); ++i) {
    const double position = std::min(i * entriesPerStep, kRangeEntries - 1.0);
    const int entry = std::min(static_cast<int>(position), kRangeEntries - 2);
    weights[i] = getEntry(entry) + (position - entry) * (getEntry(entry + 1) - getEntry(entry));
  }
  return weights;
}

}  // namespace

void Blur(const vpu::GaussianParams& params, const Call& call) {
  const Kernel kernel = ToKernel(params.kernelType);
  const Element element = ElementOfSize(params.elemSize);
  const Plane source =
      ReadImage(call, 0, GetSourceLayout(params, element), kernel.radius(), {params.borderType});
  const Plane sums = Filter(source, kernel.smooth, kernel.smooth);
  const double total = Sum(kernel.smooth) * Sum(kernel.smooth);
  WriteImage(call, 0, GetDestinationLayout(params, element),
             [&](int64_t x, int64_t y) { return sums.Row(y)[x] / total; });
}

void BoxFilter(const vpu::BoxFilterParams& params, const Call& call) {
  const Kernel kernel = ToKernel(params.kernelType);
  const bool isMean = params.srcElemSize == params.dstElemSize;
  const Element from = ElementOfSize(params.srcElemSize);
  Require(isMean || params.srcElemSize < params.dstElemSize, "it has no narrower result");
  const Element to = isMean ? from : Element::kUInt16;
  const Plane source =
      ReadImage(call, 0, GetSourceLayout(params, from), kernel.radius(), {params.borderType});
  const std::vector<double> ones(kernel.size(), 1);
  const Plane sums = Filter(source, ones, ones);
  const double total = isMean ? kernel.size() * kernel.size() : 1;
  WriteImage(call, 0, GetDestinationLayout(params, to),
             [&](int64_t x, int64_t y) { return sums.Row(y)[x] / total; });
}

void Median(const vpu::MedianParams& params, const Call& call) {
  WriteChosenPixels(params, call, {}, [](std::vector<double>& pixels) {
    const auto middle = pixels.begin() + pixels.size() / 2;
    std::nth_element(pixels.begin(), middle, pixels.end());
    return *middle;
  });
}

void Dilate(const vpu::MorphologyParams& params, const Call& call) {
  WriteExtremePixels(params, call, std::ranges::max);
}

void Erode(const vpu::MorphologyParams& params, const Call& call) {
  WriteExtremePixels(params, call, std::ranges::min);
}

// Blurs an image, but keeps its edges: a pixel weighs less the more it differs from the one in the
// middle.
void BilateralFilter(const vpu::BilateralParams& params, const Call& call) {
  enum Input : size_t { kImage, kRangeWeights, kWindowWeights };
  const int64_t size = params.kernelSize, radius = size / 2;
  Require(size == 5 || size == 9, "there is no window of this size");
  const Element element = ElementOfSize(params.elemSize);
  const Plane source =
      ReadImage(call, kImage, GetSourceLayout(params, element), radius, {params.borderType});
  const std::vector<float> rangeWeights =
      GetRangeWeights(call.In<uint16_t>(kRangeWeights, kRangeEntries), element);
  const uint16_t* windowWeights = call.In<uint16_t>(kWindowWeights, size * size);
  WriteImage(call, 0, GetDestinationLayout(params, element), [&](int64_t x, int64_t y) {
    const double pixel = source.Row(y)[x];
    double sum = 0, weights = 0;
    for (int64_t i = 0; i < size; ++i) {
      const double* row = source.Row(y - radius + i) + x - radius;
      for (int64_t j = 0; j < size; ++j) {
        const double weight =
            rangeWeights[std::abs(static_cast<int>(row[j] - pixel))] * windowWeights[i * size + j];
        sum += weight * row[j];
        weights += weight;
      }
    }
    return weights > 0 ? sum / weights : pixel;
  });
}

}  // namespace quiren::host::xrp
