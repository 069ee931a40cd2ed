// Operations of the simulated vision DSP that make an image smaller or larger.

#include "host/xrp/dsp/cv/CvOperations.h"
#include "host/xrp/dsp/cv/Sampling.h"
#include "host/xrp/dsp/cv/Weights.h"

namespace quiren::host::xrp {

// Halves the extents of an image: blurs it, and keeps every second row and column.
void Halve(const vpu::PyramidDownParams& params, const Call& call) {
  Require(params.cn == 1, "it takes one channel");
  const Element element = GetElementOfSize(params.elemSize);
  const Weights smooth = ToKernel(params.kernelType).smooth;
  const Plane source =
      ReadImage(call, 0, {params.srcWidth, params.srcHeight, params.srcPitch, element},
                smooth.size() / 2, {params.borderType});
  const Plane sums = Filter(source, smooth, smooth);
  const double total = Sum(smooth) * Sum(smooth);
  const Layout half = {(source.width() + 1) / 2, (source.height() + 1) / 2, params.dstPitch,
                       element};
  WriteImage(call, 0, half, [&](int64_t x, int64_t y) { return sums.Row(2 * y)[2 * x] / total; });
}

// Doubles the extents of an image: puts a row of zeros behind each row and a column of zeros behind
// each column, and blurs the result.
void Double(const vpu::PyramidUpParams& params, const Call& call) {
  Require(params.cn == 1, "it takes one channel");
  const Element element = GetElementOfSize(params.elemSize);
  const Kernel kernel = ToKernel(params.kernelType);
  const int64_t size = kernel.size(), radius = kernel.radius();  // of the window that is blurred
  const Plane source =
      ReadImage(call, 0, {params.srcWidth, params.srcHeight, params.srcPitch, element},
                radius / 2 + 1, {params.borderType});
  const double totalWeight = Sum(kernel.smooth) * Sum(kernel.smooth);
  const Layout enlarged = {2 * source.width(), 2 * source.height(), params.dstPitch, element};

  WriteImage(call, 0, enlarged, [&](int64_t x, int64_t y) {
    // The pixels of the source are in the even rows and columns of the enlarged image. All others
    // are zeros, which needn't be added. So begin with the first even row and column of the window,
    // and take every second one.
    const int64_t left = x - radius, top = y - radius;
    const int64_t firstRow = top & 1,
                  firstColumn = left & 1;  // 1 if the window begins at an odd one
    double sum = 0;
    for (int64_t j = firstRow; j < size; j += 2) {
      const double* sourceRow = source.Row((top + j) / 2);
      for (int64_t i = firstColumn; i < size; i += 2) {
        sum += kernel.smooth[j] * kernel.smooth[i] * sourceRow[(left + i) / 2];
      }
    }
    return 4 * sum / totalWeight;  // 4, since three of four pixels are zeros
  });
}

// Resizes an image to any extents. The record tells how pixels are interpolated.
void Resize(const vpu::ImageResizeParams& params, const Call& call) {
  Require(params.cn == 1, "it takes one channel");
  const Element element = GetElementOfSize(params.elemSize);
  const Plane source =
      ReadImage(call, 0, {params.srcWidth, params.srcHeight, params.srcStride, element}, 2);
  const Layout result = {params.dstWidth, params.dstHeight, params.dstStride, element};
  const uint8_t interpolation = params.interpolation;

  // Returns the rows or columns of the source from which row or column number `i` of the result is
  // interpolated. `in` and `out` are the extents of source and result.
  const auto getTaps = [&](int64_t i, int64_t in, int64_t out) {
    const double position = interpolation == kNearest ? i * in / out : (i + 0.5) * in / out - 0.5;
    return Taps(position, interpolation);
  };
  WriteImage(call, 0, result, [&](int64_t x, int64_t y) {
    return Interpolate(source, getTaps(x, source.width(), result.width),
                       getTaps(y, source.height(), result.height));
  });
}

// Resizes an image whose channels alternate, such as the chroma of a semi-planar YUV image.
void ResizeChannels(const vpu::UvResizeParams& params, const Call& call) {
  Require(params.inputN == 1 && params.doRequant == 0, "it takes one picture, and keeps its scale");
  const int64_t channels = params.inputC;
  Require(channels > 0 && channels <= 16, "it takes 16 channels at most");
  const bool isAligned = params.alignCorners != 0;
  // Returns the rows or columns of the source from which row or column number `i` of the result is
  // interpolated. `in` and `out` are the extents of source and result.
  const auto getTaps = [&](int64_t i, int64_t in, int64_t out) {
    double position = 0;
    if (!isAligned) {
      position = double(i) * in / out;
    } else if (out > 1) {
      // The last pixel of the result lies on the last pixel of the source.
      position = double(i) * (in - 1) / (out - 1);
    }
    return Taps(position, kLinear);
  };
  for (int64_t channel = 0; channel < channels; ++channel) {
    // Returns how this channel lies in an image, between the other channels.
    const auto layout = [&](int32_t width, int32_t height, int32_t pitch) {
      return Layout{width, height, pitch * channels, Element::kUInt8, channels, channel};
    };
    const Plane source =
        ReadImage(call, 0, layout(params.inputW, params.inputH, params.srcPitchUV), 1);
    const Layout result = layout(params.outputW, params.outputH, params.dstPitchUV);
    WriteImage(call, 0, result, [&](int64_t x, int64_t y) {
      return Interpolate(source, getTaps(x, source.width(), result.width),
                         getTaps(y, source.height(), result.height));
    });
  }
}

}  // namespace quiren::host::xrp
