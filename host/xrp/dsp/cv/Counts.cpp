// Operations of the simulated vision DSP on images that count pixels, add them up, or number
// connected regions.

#include "host/xrp/dsp/cv/CvOperations.h"
#include "host/xrp/dsp/cv/Image.h"

namespace quiren::host::xrp {

// Computes the histogram of an 8-bit image: how many pixels have each value.
void ComputeHistogram(const vpu::HistogramParams& params, const Call& call) {
  Require(params.histDims == 1 && params.histSize == 256 && params.lowerBound == 0 &&
              params.upperBound == 256,
          "it counts each value of a byte");
  const Plane source = ReadImage(call, 0, {params.width, params.height, params.width});
  double counts[256] = {};
  for (int64_t y = 0; y < source.height(); ++y) {
    for (int64_t x = 0; x < source.width(); ++x) ++counts[static_cast<int>(source.Row(y)[x])];
  }
  WriteImage(call, 0, {256, 1, 256, Element::kInt32},
             [&](int64_t x, int64_t) { return counts[x]; });
}

// Computes the integral image: each pixel is the sum of all source pixels above it and to its left.
void Integrate(const vpu::IntegralParams& params, const Call& call) {
  Require(params.cn == 1, "it takes one channel");
  const Plane source = ReadImage(call, 0, {params.srcWidth, params.srcHeight, params.srcStride});
  const int64_t width = source.width() + 1, height = source.height() + 1;
  std::vector<double> above(width);  // the result's row above the current one
  double left = 0;                   // the sum of the source's row up to the current pixel
  WriteImage(call, 0, {width, height, params.dstStride, Element::kInt32},
             [&](int64_t x, int64_t y) {
               left = x == 0 || y == 0 ? 0 : left + source.Row(y - 1)[x - 1];
               return above[x] += left;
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
    return bottom[width] - bottom[0] - top[width] + top[0];
  });
}

// Numbers the connected regions of an image, that is, of pixels that aren't 0. Each pixel of the
// result has the number of its region. Regions are numbered from 1, in the order of their first
// pixels.
void NumberRegions(const vpu::ComponentParams& params, const Call& call) {
  constexpr double kUnnumbered = -1;
  Require(params.connectivityType <= 1, "there is no such connection");
  Plane regions = ReadImage(call, 0, {params.srcWidth, params.srcHeight, params.srcStride}, 1,
                            {Border::kZeros});
  for (int64_t y = 0; y < regions.height(); ++y) {
    for (int64_t x = 0; x < regions.width(); ++x) {
      if (regions.Row(y)[x] != 0) regions.Row(y)[x] = kUnnumbered;
    }
  }
  double count = 0;
  const Layout numbers = {params.srcWidth, params.srcHeight, params.dstStride, Element::kUInt16};
  WriteImage(call, 0, numbers, [&](int64_t x, int64_t y) {
    const double& region = regions.Row(y)[x];  // a reference, because FloodFill changes it
    if (region == kUnnumbered) FloodFill(regions, x, y, ++count, params.connectivityType == 1);
    return region;
  });
}

}  // namespace quiren::host::xrp
