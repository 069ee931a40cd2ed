// What comes from the slopes of a picture.

#include <algorithm>
#include <cmath>
#include <limits>

#include "host/xrp/dsp/cv/CvOperations.h"
#include "host/xrp/dsp/cv/Weights.h"

namespace quiren::host::xrp {

void Differentiate(const vpu::SobelParams& params, const Call& call) {
  const Kernel kernel = ToKernel(params.kernelType);
  Require(params.dstElemSize == 2, "slopes have 16 bits");
  const Plane source = Read(call, 0, Source(params, OfSize(params.srcElemSize)), kernel.radius(),
                            {params.borderType});
  const Slopes slopes = GetSlopes(source, kernel);
  const Layout destination = Destination(params, Element::kInt16);
  Draw(call, 0, destination, [&](int64_t x, int64_t y) { return slopes.x.Row(y)[x]; });
  Draw(call, 1, destination, [&](int64_t x, int64_t y) { return slopes.y.Row(y)[x]; });
}

void FindEdges(const vpu::CannyParams& params, const Call& call) {
  constexpr uint8_t kSumOfBoth = 1;
  Require(params.norm == kSumOfBoth, "it adds the slopes up");
  const Kernel kernel = ToKernel(params.kernelSize);
  const Layout layout = Source(params, ToElement(params.srcKernelType));
  Target(call, 1, layout);  // memory to work in
  const Slopes slopes = GetSlopes(Read(call, 0, layout, kernel.radius()), kernel);
  Plane heights(layout.width, layout.height, 1);
  for (int64_t y = 0; y < layout.height; ++y) {
    for (int64_t x = 0; x < layout.width; ++x) {
      heights.Row(y)[x] = std::abs(slopes.x.Row(y)[x]) + std::abs(slopes.y.Row(y)[x]);
    }
  }

  // What is higher than its neighbours on both sides, across the edge. Of two that are as high, the
  // first one stays.
  const auto isRidge = [&](int64_t x, int64_t y) {
    constexpr double kTangent = 0.41421356237309503;  // of an eighth of a half turn
    const double dx = slopes.x.Row(y)[x], dy = slopes.y.Row(y)[x];
    const int64_t down = std::abs(dy) > kTangent * std::abs(dx);
    int64_t right = std::abs(dx) > kTangent * std::abs(dy);
    if (down && (dx > 0) != (dy > 0)) right = -right;
    const double height = heights.Row(y)[x];
    return height > heights.Row(y - down)[x - right] && height >= heights.Row(y + down)[x + right];
  };
  constexpr double kWeak = 1, kEdge = 2;
  const double high = params.high_thresh, low = std::min<double>(params.low_thresh, high);
  Plane edges(layout.width, layout.height, 1);
  for (int64_t y = 0; y < layout.height; ++y) {
    for (int64_t x = 0; x < layout.width; ++x) {
      if (heights.Row(y)[x] > low && isRidge(x, y)) edges.Row(y)[x] = kWeak;
    }
  }
  for (int64_t y = 0; y < layout.height; ++y) {
    for (int64_t x = 0; x < layout.width; ++x) {
      if (edges.Row(y)[x] == kWeak && heights.Row(y)[x] > high) Flood(edges, x, y, kEdge, true);
    }
  }
  Draw(call, 0, Destination(params, ToElement(params.dstKernelType)),
       [&](int64_t x, int64_t y) { return edges.Row(y)[x] == kEdge ? 255 : 0; });
}

void FindCorners(const vpu::CornerHarrisParams& params, const Call& call) {
  const int64_t blockSize = params.blockSize;
  Require(blockSize > 0 && blockSize <= 27, "there is no block of this size");
  Require(params.kernelSize % 2 == 1, "there is no window of this size");
  const Kernel kernel = ToKernel((params.kernelSize - 3) / 2);
  const Element element = OfSize(params.bytesPerPelSrc);
  Require(params.bytesPerPelDst == 2 || params.bytesPerPelDst == 4, "there are no such elements");
  const bool isWide = params.bytesPerPelDst == 4;

  const Plane source =
      Read(call, 0, Source(params, element), kernel.radius() + blockSize / 2, {params.borderType});
  const Slopes slopes = GetSlopes(source, kernel);
  double rise = 0;
  for (const double weight : kernel.slope) rise += std::max(weight, 0.0);
  const double largest = (element == Element::kUInt8 ? 255 : 65535) * rise * Sum(kernel.smooth);
  const std::vector<double> ones(blockSize, 1);
  const auto getMeans = [&](const Plane& a, const Plane& b) {
    Plane products = a;
    for (int64_t y = -a.margin(); y < a.height() + a.margin(); ++y) {
      for (int64_t x = -a.margin(); x < a.width() + a.margin(); ++x) {
        products.Row(y)[x] *= b.Row(y)[x] / (largest * largest * blockSize * blockSize);
      }
    }
    return Filter(products, ones, ones);
  };
  const Plane xx = getMeans(slopes.x, slopes.x), xy = getMeans(slopes.x, slopes.y),
              yy = getMeans(slopes.y, slopes.y);
  const double k = double{params.k_sqrt} * params.k_sqrt;
  const double scale = isWide ? std::numeric_limits<int32_t>::max() : 32767;
  const Layout result = Destination(params, isWide ? Element::kInt32 : Element::kInt16);
  Draw(call, 0, result, [&](int64_t x, int64_t y) {
    const double a = xx.Row(y)[x], b = xy.Row(y)[x], c = yy.Row(y)[x];
    return (a * c - b * b - k * (a + c) * (a + c)) * scale;
  });
}

}  // namespace quiren::host::xrp
