// Operations of the simulated vision DSP that count the pixels of an image, add them up, or number
// the image's connected regions.

#include "host/xrp/dsp/cv/CvOperations.h"
#include "host/xrp/dsp/cv/Image.h"

namespace quiren::host::xrp {

// Computes the histogram of an 8-bit image: how many pixels have each value.
void ComputeHistogram(const vpu::HistogramParams& params, const Call& call) {
  // The simulator only supports histograms with a bin for each of the 256 values of an 8-bit pixel.
  constexpr int kValues = 256;
  const bool countsEachValue = params.histDims == 1 && params.histSize == kValues &&
                               params.lowerBound == 0 && params.upperBound == kValues;
  Require(countsEachValue, "it counts each value of a byte");

  const Layout image = {.width = params.width, .height = params.height, .pitch = params.width};
  const Plane source = ReadImage(call, 0, image);
  double counts[kValues] = {};
  for (int64_t y = 0; y < source.height(); ++y) {
    for (int64_t x = 0; x < source.width(); ++x) ++counts[static_cast<int>(source.Row(y)[x])];
  }

  // The result is an image of a single row.
  const Layout histogram = {
      .width = kValues, .height = 1, .pitch = kValues, .element = Element::kInt32};
  WriteImage(call, 0, histogram, [&](int64_t x, int64_t) { return counts[x]; });
}

// Returns the lowest 32 bits of a sum, as an int32_t. The sums of a large image's pixels can exceed
// 32 bits. But the difference of two sums is still right if it fits into 32 bits itself, so that
// the sum of a small part of the image follows from the integral image.
static double WrapToInt32(double sum) { return static_cast<int32_t>(static_cast<int64_t>(sum)); }

// Computes the integral image: each pixel is the sum of all source pixels above it and to its left.
// The first row and column of the result are 0, so it has one more of each than the source.
void Integrate(const vpu::IntegralParams& params, const Call& call) {
  Require(params.cn == 1, "it takes one channel");
  const Plane source = ReadImage(call, 0, {params.srcWidth, params.srcHeight, params.srcStride});
  const Layout result = {source.width() + 1, source.height() + 1, params.dstStride,
                         Element::kInt32};

  // WriteImage asks for the pixels row by row, from left to right. So each one can be computed from
  // the one above it and the sum of the source's row so far.
  std::vector<double> rowAbove(result.width);
  double rowSum = 0;
  WriteImage(call, 0, result, [&](int64_t x, int64_t y) {
    if (x == 0 || y == 0) {
      rowSum = 0;
      return 0.0;
    }
    rowSum += source.Row(y - 1)[x - 1];
    const double sum = rowAbove[x] + rowSum;
    rowAbove[x] = sum;  // for the next row
    return WrapToInt32(sum);
  });
}

// Computes the sum of the pixels in each cell of an image. The input is the image's integral image,
// in which each pixel is the sum of all pixels above it and to its left.
void SumCells(const vpu::CellSumParams& params, const Call& call) {
  constexpr int32_t kInt32 = 4;
  Require(params.cn == 1 && params.srcKernelType == kInt32 && params.dstKernelType == kInt32,
          "it takes one channel of Int32");
  const int64_t width = params.cellWidth, height = params.cellHeight;
  Require(width > 0 && height > 0, "a cell has no extent");
  const Plane sums =
      ReadImage(call, 0, {params.srcWidth, params.srcHeight, params.srcStride, Element::kInt32});
  const Layout cells = {(sums.width() - 1) / width, (sums.height() - 1) / height, params.dstStride,
                        Element::kInt32};
  // The sum of a cell follows from the sums at its four corners.
  WriteImage(call, 0, cells, [&](int64_t x, int64_t y) {
    const double* top = sums.Row(y * height) + x * width;
    const double* bottom = sums.Row((y + 1) * height) + x * width;
    return WrapToInt32(bottom[width] - bottom[0] - top[width] + top[0]);
  });
}

// Numbers the connected regions of an image, that is, of pixels that aren't 0. Each pixel of the
// result has the number of its region, or 0 if it belongs to none. Regions are numbered from 1, in
// the order of their first pixels.
void NumberRegions(const vpu::ComponentParams& params, const Call& call) {
  constexpr double kUnnumbered = -1;
  Require(params.connectivityType <= 1, "there is no such connection");
  // FloodFill stops only at pixels that don't belong to the region, so the image needs a margin of
  // zeros.
  Plane regions = ReadImage(call, 0, {params.srcWidth, params.srcHeight, params.srcStride},
                            /*margin=*/1, {Border::kZeros});
  for (int64_t y = 0; y < regions.height(); ++y) {
    for (int64_t x = 0; x < regions.width(); ++x) {
      if (regions.Row(y)[x] != 0) regions.Row(y)[x] = kUnnumbered;
    }
  }

  // Whenever there is a pixel without a number, give its whole region the next number.
  const bool diagonally = params.connectivityType == 1;
  double count = 0;
  for (int64_t y = 0; y < regions.height(); ++y) {
    for (int64_t x = 0; x < regions.width(); ++x) {
      if (regions.Row(y)[x] != kUnnumbered) continue;
      ++count;
      FloodFill(regions, x, y, count, diagonally);
    }
  }

  const Layout numbers = {params.srcWidth, params.srcHeight, params.dstStride, Element::kUInt16};
  WriteImage(call, 0, numbers, [&](int64_t x, int64_t y) { return regions.Row(y)[x]; });
}

}  // namespace quiren::host::xrp
