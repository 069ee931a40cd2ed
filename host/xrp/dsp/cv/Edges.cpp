// Operations that find edges and corners by the slopes of an image.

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
      ReadImage(call, 0, GetSourceLayout(params, ElementOfSize(params.srcElemSize)),
                kernel.radius(), {params.borderType});
  const Slopes slopes = GetSlopes(source, kernel);
  const Layout destination = GetDestinationLayout(params, Element::kInt16);
  WriteImage(call, 0, destination, [&](int64_t x, int64_t y) { return slopes.x.Row(y)[x]; });
  WriteImage(call, 1, destination, [&](int64_t x, int64_t y) { return slopes.y.Row(y)[x]; });
}

// Finds edges by the method of Canny.
void FindEdges(const vpu::CannyParams& params, const Call& call) {
  constexpr uint8_t kSumOfBoth = 1;
  Require(params.norm == kSumOfBoth, "it adds the slopes up");
  const Kernel kernel = ToKernel(params.kernelSize);
  const Layout layout = GetSourceLayout(params, ToElement(params.srcKernelType));
  GetTarget(call, 1, layout);  // the DSP needs a second output as scratch memory
  const Slopes slopes = GetSlopes(ReadImage(call, 0, layout, kernel.radius()), kernel);
  Plane steepness(layout.width, layout.height, 1);
  for (int64_t y = 0; y < layout.height; ++y) {
    for (int64_t x = 0; x < layout.width; ++x) {
      steepness.Row(y)[x] = std::abs(slopes.x.Row(y)[x]) + std::abs(slopes.y.Row(y)[x]);
    }
  }

  // Returns whether a pixel is steeper than its two neighbours across the edge. If two neighbours
  // are equally steep, only the first one counts.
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

// Computes how much each pixel looks like a corner, by the method of Harris.
void FindCorners(const vpu::CornerHarrisParams& params, const Call& call) {
  const int64_t blockSize = params.blockSize;
  Require(blockSize > 0 && blockSize <= 27, "there is no block of this size");
  Require(params.kernelSize % 2 == 1, "there is no window of this size");
  // Kernels of the sizes 3, 5 and 7 have the codes 0, 1 and 2.
  const Kernel kernel = ToKernel((params.kernelSize - 3) / 2);
  const Element element = ElementOfSize(params.bytesPerPelSrc);
  Require(params.bytesPerPelDst == 2 || params.bytesPerPelDst == 4, "there are no such elements");
  const bool isWide = params.bytesPerPelDst == 4;

  const Plane source = ReadImage(call, 0, GetSourceLayout(params, element),
                                 kernel.radius() + blockSize / 2, {params.borderType});
  const Slopes slopes = GetSlopes(source, kernel);

  // The steepest slope that an image can have: all slopes are divided by it.
  double positiveWeights = 0;
  for (const double weight : kernel.slope) positiveWeights += std::max(weight, 0.0);
  const double maxSlope =
      (element == Element::kUInt8 ? 255 : 65535) * positiveWeights * Sum(kernel.smooth);

  // Returns the mean of the products of two slopes in the block around each pixel.
  const std::vector<double> ones(blockSize, 1);
  const auto getMeans = [&](const Plane& a, const Plane& b) {
    Plane products = a;
    for (int64_t y = -a.margin(); y < a.height() + a.margin(); ++y) {
      for (int64_t x = -a.margin(); x < a.width() + a.margin(); ++x) {
        products.Row(y)[x] *= b.Row(y)[x] / (maxSlope * maxSlope * blockSize * blockSize);
      }
    }
    return Filter(products, ones, ones);
  };
  const Plane xx = getMeans(slopes.x, slopes.x), xy = getMeans(slopes.x, slopes.y),
              yy = getMeans(slopes.y, slopes.y);

  // The result is determinant - k * trace^2 of the matrix (a b; b c).
  const double k = double{params.k_sqrt} * params.k_sqrt;
  const double scale = isWide ? std::numeric_limits<int32_t>::max() : 32767;
  const Layout result = GetDestinationLayout(params, isWide ? Element::kInt32 : Element::kInt16);
  WriteImage(call, 0, result, [&](int64_t x, int64_t y) {
    const double a = xx.Row(y)[x], b = xy.Row(y)[x], c = yy.Row(y)[x];
    return (a * c - b * b - k * (a + c) * (a + c)) * scale;
  });
}

}  // namespace quiren::host::xrp
