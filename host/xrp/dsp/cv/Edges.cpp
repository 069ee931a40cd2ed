// Operations of the simulated vision DSP that find edges and corners by the slopes of an image.

#include <algorithm>
#include <cmath>
#include <limits>

#include "host/xrp/dsp/cv/CvOperations.h"
#include "host/xrp/dsp/cv/Weights.h"

namespace quiren::host::xrp {

// Computes the slopes of an image with the Sobel operator.
void Differentiate(const vpu::SobelParams& params, const Call& call) {
  const Kernel kernel = ToKernel(params.kernelType);
  Require(params.dstElemSize == 2, "slopes have 16 bits");
  const Plane source =
      ReadImage(call, 0, GetSourceLayout(params, GetElementOfSize(params.srcElemSize)),
                kernel.radius(), {params.borderType});
  const Slopes slopes = GetSlopes(source, kernel);
  const Layout destination = GetDestinationLayout(params, Element::kInt16);
  WriteImage(call, 0, destination, [&](int64_t x, int64_t y) { return slopes.x.Row(y)[x]; });
  WriteImage(call, 1, destination, [&](int64_t x, int64_t y) { return slopes.y.Row(y)[x]; });
}

// Finds the edges of an image by the method of Canny. Pixels of edges become 255, and all others 0.
void FindEdges(const vpu::CannyParams& params, const Call& call) {
  constexpr uint8_t kSumOfBoth = 1;
  Require(params.norm == kSumOfBoth, "it adds the slopes up");
  const Kernel kernel = ToKernel(params.kernelSize);
  const Layout layout = GetSourceLayout(params, ToElement(params.srcKernelType));
  // The DSP needs the second output as working memory. Fail if it is missing or too small.
  GetTarget(call, 1, layout);
  const Slopes slopes = GetSlopes(ReadImage(call, 0, layout, kernel.radius()), kernel);
  Plane steepness(layout.width, layout.height, 1);
  for (int64_t y = 0; y < layout.height; ++y) {
    for (int64_t x = 0; x < layout.width; ++x) {
      steepness.Row(y)[x] = std::abs(slopes.x.Row(y)[x]) + std::abs(slopes.y.Row(y)[x]);
    }
  }

  // Returns whether a pixel is steeper than its two neighbours across the edge. Of two equally
  // steep neighbours in this direction, only the first one can be a ridge.
  const auto isRidge = [&](int64_t x, int64_t y) {
    // The direction across the edge is rounded to a multiple of 45 degrees.
    constexpr double kTangent = 0.41421356237309503;  // of 22.5 degrees
    const double dx = slopes.x.Row(y)[x], dy = slopes.y.Row(y)[x];
    const int64_t down = std::abs(dy) > kTangent * std::abs(dx);
    int64_t right = std::abs(dx) > kTangent * std::abs(dy);
    if (down && (dx > 0) != (dy > 0)) right = -right;
    const double value = steepness.Row(y)[x];
    return value > steepness.Row(y - down)[x - right] &&
           value >= steepness.Row(y + down)[x + right];
  };

  // Ridges above the lower threshold are weak. They are edges if they are connected with a ridge
  // above the upper threshold.
  constexpr double kWeak = 1, kEdge = 2;
  const double high = params.high_thresh, low = std::min<double>(params.low_thresh, high);
  Plane edges(layout.width, layout.height, 1);
  for (int64_t y = 0; y < layout.height; ++y) {
    for (int64_t x = 0; x < layout.width; ++x) {
      if (steepness.Row(y)[x] > low && isRidge(x, y)) edges.Row(y)[x] = kWeak;
    }
  }
  for (int64_t y = 0; y < layout.height; ++y) {
    for (int64_t x = 0; x < layout.width; ++x) {
      if (edges.Row(y)[x] == kWeak && steepness.Row(y)[x] > high) {
        FloodFill(edges, x, y, kEdge, /*diagonally=*/true);
      }
    }
  }
  WriteImage(call, 0, GetDestinationLayout(params, ToElement(params.dstKernelType)),
             [&](int64_t x, int64_t y) { return edges.Row(y)[x] == kEdge ? 255 : 0; });
}

// Returns the steepest slope that an image with these elements can have, as `kernel` measures it.
static double GetMaxSlope(const Kernel& kernel, Element element) {
  const double maxPixel = element == Element::kUInt8 ? 255 : 65535;
  double positiveWeights = 0;
  for (const double weight : kernel.slope) positiveWeights += std::max(weight, 0.0);
  return maxPixel * positiveWeights * Sum(kernel.smooth);
}

// Returns for each pixel the mean of a * b in the block around it. `a` and `b` are slopes, which
// are first divided by `maxSlope`.
static Plane AverageProducts(const Plane& a, const Plane& b, double maxSlope, int64_t blockSize) {
  Plane products = a;
  for (int64_t y = -a.margin(); y < a.height() + a.margin(); ++y) {
    for (int64_t x = -a.margin(); x < a.width() + a.margin(); ++x) {
      products.Row(y)[x] *= b.Row(y)[x] / (maxSlope * maxSlope * blockSize * blockSize);
    }
  }
  const std::vector<double> ones(blockSize, 1);
  return Filter(products, ones, ones);
}

// The means of the products of slopes in the block around each pixel: x * x, x * y and y * y.
struct SlopeProducts {
  Plane xx, xy, yy;
};

// Computes the slopes of an image, and the means of their products. The slopes are divided by the
// steepest possible one, so the means lie between -1 and 1.
static SlopeProducts GetSlopeProducts(const Plane& source, const Kernel& kernel, Element element,
                                      int64_t blockSize) {
  const Slopes slopes = GetSlopes(source, kernel);
  const double maxSlope = GetMaxSlope(kernel, element);
  return {.xx = AverageProducts(slopes.x, slopes.x, maxSlope, blockSize),
          .xy = AverageProducts(slopes.x, slopes.y, maxSlope, blockSize),
          .yy = AverageProducts(slopes.y, slopes.y, maxSlope, blockSize)};
}

// Returns the kernel for windows of `size` x `size` pixels.
static Kernel GetKernelOfSize(uint8_t size) {
  Require(size % 2 == 1, "there is no window of this size");
  // ToKernel takes the codes 0, 1 and 2 for windows of 3, 5 and 7 pixels, and refuses all others.
  return ToKernel((size - 3) / 2);
}

// Returns how much pixel (x, y) looks like a corner. The method of Harris makes a matrix of the
// means at this pixel, (xx xy; xy yy), and computes determinant - k * trace^2.
static double GetCornerScore(const SlopeProducts& means, int64_t x, int64_t y, double k) {
  const double xx = means.xx.Row(y)[x], xy = means.xy.Row(y)[x], yy = means.yy.Row(y)[x];
  const double determinant = xx * yy - xy * xy, trace = xx + yy;
  return determinant - k * trace * trace;
}

// Writes for each pixel of an image how much it looks like a corner. The scores are stored as
// integers, of which the largest stands for a score of 1.
static void WriteCornerScores(const vpu::CornerHarrisParams& params, const Call& call,
                              const SlopeProducts& means) {
  const bool isWide = params.bytesPerPelDst == 4;
  const Layout layout = GetDestinationLayout(params, isWide ? Element::kInt32 : Element::kInt16);
  const double maxInteger = isWide ? std::numeric_limits<int32_t>::max() : 32767;
  const double k = double{params.k_sqrt} * params.k_sqrt;  // the factor in GetCornerScore
  WriteImage(call, 0, layout,
             [&](int64_t x, int64_t y) { return GetCornerScore(means, x, y, k) * maxInteger; });
}

// Computes for each pixel of an image how much it looks like a corner, by the method of Harris: at
// a corner, the image is steep in all directions. So this looks at the slopes in the block around a
// pixel.
void FindCorners(const vpu::CornerHarrisParams& params, const Call& call) {
  constexpr int64_t kMaxBlockSize = 27;
  const int64_t blockSize = params.blockSize;
  Require(blockSize > 0 && blockSize <= kMaxBlockSize, "there is no block of this size");
  const Kernel slopeKernel = GetKernelOfSize(params.kernelSize);
  const Element element = GetElementOfSize(params.bytesPerPelSrc);
  Require(params.bytesPerPelDst == 2 || params.bytesPerPelDst == 4, "there are no such elements");

  // The block around a pixel at the edge reaches beyond the image. So does the window around each
  // pixel of the block, from which the slope is computed.
  const int64_t margin = blockSize / 2 + slopeKernel.radius();
  const Plane image =
      ReadImage(call, 0, GetSourceLayout(params, element), margin, {params.borderType});

  // For each pixel, get the means of the products of slopes in its block. They tell how steep the
  // block is, and in which directions.
  const SlopeProducts means = GetSlopeProducts(image, slopeKernel, element, blockSize);
  WriteCornerScores(params, call, means);
}

}  // namespace quiren::host::xrp
