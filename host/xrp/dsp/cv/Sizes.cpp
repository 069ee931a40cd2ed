// Operations that make an image smaller or larger.

#include "host/xrp/dsp/cv/CvOperations.h"
#include "host/xrp/dsp/cv/Sampling.h"
#include "host/xrp/dsp/cv/Weights.h"

namespace quiren::host::xrp {

// Blurs an image, and keeps every second row and column.
void Halve(const vpu::PyramidDownParams& params, const Call& call) {
  Require(params.cn == 1, "it takes one channel");
  const Element element = ElementOfSize(params.elemSize);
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

// Puts zeros between the rows and columns of an image, and blurs the result.
void Double(const vpu::PyramidUpParams& params, const Call& call) {
  Require(params.cn == 1, "it takes one channel");
  const Element element = ElementOfSize(params.elemSize);
  const Kernel kernel = ToKernel(params.kernelType);
  const int64_t size = kernel.size(), radius = kernel.radius();
  const Plane source =
      ReadImage(call, 0, {params.srcWidth, params.srcHeight, params.srcPitch, element},
                radius / 2 + 1, {params.borderType});
  const double total = Sum(kernel.smooth) * Sum(kernel.smooth);
  const Layout twice = {2 * source.width(), 2 * source.height(), params.dstPitch, element};
  WriteImage(call, 0, twice, [&](int64_t x, int64_t y) {
    // Only every second weight belongs to a pixel of the source. The others belong to zeros.
    const int64_t left = x - radius, top = y - radius;
    double sum = 0;
    for (int64_t j = top & 1; j < size; j += 2) {
      const double* row = source.Row((top + j) / 2);
      for (int64_t i = left & 1; i < size; i += 2) {
        sum += kernel.smooth[j] * kernel.smooth[i] * row[(left + i) / 2];
      }
    }
    return 4 * sum / total;
  });
}

void Resize(const vpu::PictureResizeParams& params, const Call& call) {
  Require(params.cn == 1, "it takes one channel");
  const Element element = ElementOfSize(params.elemSize);
  const Plane source =
      ReadImage(call, 0, {params.srcWidth, params.srcHeight, params.srcStride, element}, 2);
  const Layout result = {params.dstWidth, params.dstHeight, params.dstStride, element};
  const uint8_t interpolation = params.interpolation;
  // Returns the taps for row or column `i` of the result, where the extents are `in` and `out`.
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
  const auto getTaps = [&](int64_t i, int64_t in, int64_t out) {
    const double position = !isAligned ? double(i) * in / out
                            : out > 1  ? double(i) * (in - 1) / (out - 1)
                                       : 0;
    return Taps(position, kLinear);
  };
  for (int64_t channel = 0; channel < channels; ++channel) {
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
