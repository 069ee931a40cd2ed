// Operations of the simulated vision DSP that filter an image: each pixel is computed from a window
// around it.

#include <algorithm>
#include <array>
#include <cstdlib>

#include "host/xrp/dsp/cv/CvOperations.h"
#include "host/xrp/dsp/cv/Weights.h"

namespace quiren::host::xrp {
namespace {

// Copies the `size` x `size` pixels around (x, y) to `window`. Near the edges of the image, some of
// them lie in the margin of `source`.
void CopyWindow(const Plane& source, int64_t x, int64_t y, int64_t size,
                std::vector<double>& window) {
  const int64_t left = x - size / 2, top = y - size / 2;
  for (int64_t i = 0; i < size; ++i) {
    std::copy_n(source.Row(top + i) + left, size, &window[i * size]);
  }
}

// Computes each pixel of the result as choose(window), where `window` has the pixels around it.
template <class Params, class F>
void WriteChosenPixels(const Params& params, const Call& call, Border border, F&& choose) {
  const Kernel kernel = ToKernel(params.kernelType);
  const Element element = GetElementOfSize(params.elemSize);
  // Windows at the edges reach beyond the image. So add a margin with the pixels that `border` asks
  // for.
  const Plane source = ReadImage(call, 0, GetSourceLayout(params, element),
                                 /*margin=*/kernel.radius(), border);

  const int64_t size = kernel.size();
  std::vector<double> window(size * size);
  WriteImage(call, 0, GetDestinationLayout(params, element), [&](int64_t x, int64_t y) {
    CopyWindow(source, x, y, size, window);
    return choose(window);
  });
}

// Dilates or erodes an image: each pixel becomes the largest or the smallest one in the window
// around it, which `choose` returns.
template <class F>
void WriteExtremePixels(const vpu::MorphologyParams& params, const Call& call, F&& choose) {
  Require(params.iterations == 0 && params.anchor_x == 0 && params.anchor_y == 0,
          "its window lies around the pixel, and it runs once");
  const double value = std::min<uint32_t>(params.borderValue, params.elemSize == 1 ? 255 : 32767);
  WriteChosenPixels(params, call, {params.borderType, value}, choose);
}

constexpr int kRangeEntries = 64;  // the number of entries in the table of GetRangeWeights

// Returns the weights by which a bilateral filter keeps edges sharp: element i is for pixels that
// differ by i from the pixel in the middle of the window. `table`, an input of the operation, has
// the weights for some of these differences. Between them, the weights are interpolated.
std::vector<float> GetRangeWeights(const uint16_t* table, Element element) {
  std::array<double, kRangeEntries> entries;
  std::copy_n(table, kRangeEntries, entries.begin());

  // For 8-bit images, the table has the weights of pixels that differ from the middle pixel by 0,
  // 4, 8 and so on.
  size_t differences = 256;
  double entriesPerDifference = 0.25;
  if (element == Element::kInt16) {
    // For 16-bit images, the first entry isn't a weight. It holds `entriesPerDifference`, as a
    // multiple of 1/65536. The weight for the difference 0 is always 32768.
    differences = 65536;
    entriesPerDifference = table[0] / 65536.0;
    entries[0] = 32768;
  }

  std::vector<float> weights(differences);
  for (size_t difference = 0; difference < differences; ++difference) {
    // Find the position in the table. Differences beyond its end have the weight of its last entry.
    const double position = std::min(difference * entriesPerDifference, kRangeEntries - 1.0);
    const int entry = std::min(static_cast<int>(position), kRangeEntries - 2);

    // Interpolate between this entry and the next one.
    const double fraction = position - entry;
    weights[difference] = entries[entry] + fraction * (entries[entry + 1] - entries[entry]);
  }
  return weights;
}

}  // namespace

void Blur(const vpu::GaussianParams& params, const Call& call) {
  const Kernel kernel = ToKernel(params.kernelType);
  const Element element = GetElementOfSize(params.elemSize);
  const Plane source =
      ReadImage(call, 0, GetSourceLayout(params, element), kernel.radius(), {params.borderType});
  const Plane sums = Filter(source, kernel.smooth, kernel.smooth);
  const double total = Sum(kernel.smooth) * Sum(kernel.smooth);
  WriteImage(call, 0, GetDestinationLayout(params, element),
             [&](int64_t x, int64_t y) { return sums.Row(y)[x] / total; });
}

// Returns for each pixel the sum of the `size` x `size` pixels around it.
static Plane SumWindows(const Plane& source, int64_t size) {
  const std::vector<double> ones(size, 1);  // all pixels have the weight 1
  return Filter(source, /*alongX=*/ones, /*alongY=*/ones);
}

// Computes the sum or the mean of the pixels in the window around each pixel. It is a mean if the
// result has elements of the same size as the image, and a sum if it has larger ones.
void BoxFilter(const vpu::BoxFilterParams& params, const Call& call) {
  const Kernel kernel = ToKernel(params.kernelType);
  const bool isMean = params.srcElemSize == params.dstElemSize;
  const Element sourceElement = GetElementOfSize(params.srcElemSize);
  // Refuse a result whose elements are smaller than those of the image.
  Require(isMean || params.srcElemSize < params.dstElemSize, "it has no narrower result");
  const Element resultElement = isMean ? sourceElement : Element::kUInt16;

  const Plane source = ReadImage(call, 0, GetSourceLayout(params, sourceElement),
                                 /*margin=*/kernel.radius(), {params.borderType});
  const Plane sums = SumWindows(source, kernel.size());
  const double divisor = isMean ? kernel.size() * kernel.size() : 1;
  WriteImage(call, 0, GetDestinationLayout(params, resultElement),
             [&](int64_t x, int64_t y) { return sums.Row(y)[x] / divisor; });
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

// Blurs an image, but keeps its edges: each pixel becomes a weighted mean of the window around it.
// The weight of a pixel is the product of two weights, which come from tables. One depends on the
// pixel's place in the window. The other depends on how much the pixel differs from the one in the
// middle of the window.
void BilateralFilter(const vpu::BilateralParams& params, const Call& call) {
  enum Input : size_t { kImage, kRangeWeights, kWindowWeights };
  const int64_t size = params.kernelSize, radius = size / 2;  // of the window
  Require(size == 5 || size == 9, "there is no window of this size");
  const Element element = GetElementOfSize(params.elemSize);
  const Plane source =
      ReadImage(call, kImage, GetSourceLayout(params, element), radius, {params.borderType});
  const std::vector<float> weightsByDifference =
      GetRangeWeights(call.GetInput<uint16_t>(kRangeWeights, kRangeEntries), element);
  const uint16_t* weightsByPlace = call.GetInput<uint16_t>(kWindowWeights, size * size);

  WriteImage(call, 0, GetDestinationLayout(params, element), [&](int64_t x, int64_t y) {
    const double middle = source.Row(y)[x];
    double weightedSum = 0, totalWeight = 0;
    for (int64_t i = 0; i < size; ++i) {
      const double* windowRow = source.Row(y - radius + i) + x - radius;
      for (int64_t j = 0; j < size; ++j) {
        const int difference = std::abs(static_cast<int>(windowRow[j] - middle));
        const double weight = weightsByDifference[difference] * weightsByPlace[i * size + j];
        weightedSum += weight * windowRow[j];
        totalWeight += weight;
      }
    }
    return totalWeight > 0 ? weightedSum / totalWeight : middle;
  });
}

}  // namespace quiren::host::xrp
