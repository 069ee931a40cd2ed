// Operations of the simulated vision DSP that make an image smaller or larger.

#include "host/xrp/dsp/Operations.h"
#include "host/xrp/dsp/cv/CvOperations.h"
#include "host/xrp/dsp/cv/Sampling.h"
#include "host/xrp/dsp/cv/Weights.h"

namespace quiren::host::xrp {

// Halves the extents of an image: blurs it, and keeps every second row and column.
void HalveExtents(const vpu::PyramidDownParams& params, const Call& call) {
  Require(params.cn == 1, "it takes one channel");
  const Element element = GetElementOfSize(params.elemSize);
  const Kernel kernel = ToKernel(params.kernelType);
  const Layout from = {.width = params.srcWidth,
                       .height = params.srcHeight,
                       .pitch = params.srcPitch,
                       .element = element};
  const Layout to = {.width = (from.width + 1) / 2,
                     .height = (from.height + 1) / 2,
                     .pitch = params.dstPitch,
                     .element = element};

  // Blur the image: each pixel becomes a weighted mean of the window around it.
  const Border border = {.code = params.borderType};
  const Plane source = ReadImage(call, 0, from, /*margin=*/kernel.radius(), border);
  const Plane sums = Filter(source, kernel.smooth, kernel.smooth);
  const double totalWeight = Sum(kernel.smooth) * Sum(kernel.smooth);
  WriteImage(call, 0, to, [&](int64_t x, int64_t y) {
    const double sum = sums.Row(2 * y)[2 * x];
    return sum / totalWeight;
  });
}

namespace {

// Returns `i` if it is even, or else i + 1.
int64_t RoundUpToEven(int64_t i) { return i + (i & 1); }

// Returns the weighted sum of the pixels around (x, y) in an image that is twice as wide and high
// as `source`. Its pixel (2 * i, 2 * j) is pixel (i, j) of `source`, and all its other pixels are
// 0. This larger image isn't stored anywhere.
double SumEnlargedWindow(const Plane& source, const Kernel& kernel, int64_t x, int64_t y) {
  const int64_t left = x - kernel.radius(), right = x + kernel.radius();
  const int64_t top = y - kernel.radius(), bottom = y + kernel.radius();
  double sum = 0;
  // Visit only the even rows and columns, since the odd ones are 0.
  for (int64_t row = RoundUpToEven(top); row <= bottom; row += 2) {
    const double* sourceRow = source.Row(row / 2);
    for (int64_t column = RoundUpToEven(left); column <= right; column += 2) {
      const double weight = kernel.smooth[row - top] * kernel.smooth[column - left];
      sum += weight * sourceRow[column / 2];
    }
  }
  return sum;
}

}  // namespace

// Doubles the extents of an image: puts a row of zeros behind each row and a column of zeros behind
// each column, and blurs the result.
void DoubleExtents(const vpu::PyramidUpParams& params, const Call& call) {
  Require(params.cn == 1, "it takes one channel");
  const Element element = GetElementOfSize(params.elemSize);
  const Kernel kernel = ToKernel(params.kernelType);
  const Layout from = {.width = params.srcWidth,
                       .height = params.srcHeight,
                       .pitch = params.srcPitch,
                       .element = element};
  const Layout to = {.width = 2 * from.width,
                     .height = 2 * from.height,
                     .pitch = params.dstPitch,
                     .element = element};

  const Border border = {.code = params.borderType};
  const Plane source = ReadImage(call, 0, from, /*margin=*/kernel.radius(), border);
  const double totalWeight = Sum(kernel.smooth) * Sum(kernel.smooth);
  WriteImage(call, 0, to, [&](int64_t x, int64_t y) {
    const double sum = SumEnlargedWindow(source, kernel, x, y);
    return 4 * sum / totalWeight;  // 4, since three of four pixels are zeros
  });
}

// Resizes an image to any extents. The record tells how pixels are interpolated.
void Resize(const vpu::ImageResizeParams& params, const Call& call) {
  Require(params.cn == 1, "it takes one channel");
  const Element element = GetElementOfSize(params.elemSize);
  constexpr int64_t kMargin = 2;  // cubic interpolation reads up to 2 pixels beyond the edges
  const Plane source =
      ReadImage(call, 0, {params.srcWidth, params.srcHeight, params.srcStride, element}, kMargin);
  const Layout result = {params.dstWidth, params.dstHeight, params.dstStride, element};

  // Returns the taps for row or column `i` of the result: the rows or columns of the source from
  // which it is interpolated, and their weights. `in` and `out` are the extents of source and
  // result.
  const auto getTaps = [&](int64_t i, int64_t in, int64_t out) {
    if (params.interpolation == kNearest) return Taps(i * in / out, kNearest);
    // The middle of pixel i is at i + 0.5, in the source as well as in the result.
    const double position = (i + 0.5) * in / out - 0.5;
    return Taps(position, params.interpolation);
  };
  WriteImage(call, 0, result, [&](int64_t x, int64_t y) {
    return Interpolate(source, getTaps(x, source.width(), result.width),
                       getTaps(y, source.height(), result.height));
  });
}

namespace {

// Returns where row or column `i` of a resized image lies in the source. `in` and `out` are the
// extents of source and result. If `alignsCorners` and `out` > 1, the last pixel of the result
// lies on the last pixel of the source.
double GetSourcePosition(int64_t i, int64_t in, int64_t out, bool alignsCorners) {
  if (!alignsCorners) return double(i) * in / out;
  return out > 1 ? double(i) * (in - 1) / (out - 1) : 0;
}

}  // namespace

// Resizes an image whose channels alternate, such as the chroma of a semi-planar YUV image. Each
// channel is resized by itself, with linear interpolation.
void ResizeChannels(const vpu::UvResizeParams& params, const Call& call) {
  Require(params.inputN == 1 && params.doRequant == 0, "it takes one picture, and keeps its scale");
  const int64_t channels = params.inputC;
  Require(channels > 0 && channels <= 16, "it takes 16 channels at most");
  const bool alignsCorners = params.alignCorners != 0;

  // The record counts pitches in pixels, but Layout counts them in elements. Each pixel has
  // `channels` elements.
  const int64_t sourcePitch = params.srcPitchUV * channels;
  const int64_t resultPitch = params.dstPitchUV * channels;
  for (int64_t channel = 0; channel < channels; ++channel) {
    const Layout from = {.width = params.inputW,
                         .height = params.inputH,
                         .pitch = sourcePitch,
                         .step = channels,
                         .first = channel};
    const Layout to = {.width = params.outputW,
                       .height = params.outputH,
                       .pitch = resultPitch,
                       .step = channels,
                       .first = channel};
    const Plane source = ReadImage(call, 0, from, /*margin=*/1);
    WriteImage(call, 0, to, [&](int64_t x, int64_t y) {
      const double sourceX = GetSourcePosition(x, from.width, to.width, alignsCorners);
      const double sourceY = GetSourcePosition(y, from.height, to.height, alignsCorners);
      return Interpolate(source, Taps(sourceX, kLinear), Taps(sourceY, kLinear));
    });
  }
}

void CheckTiles(const vpu::UvResizeParams& params, const Call& call) {
  // This record begins with all fields of FirstResizeParams, which include those about tiles.
  vpu::FirstResizeParams first;
  std::memcpy(static_cast<void*>(&first), &params, sizeof first);
  CheckTiles(first, call);
}

}  // namespace quiren::host::xrp
