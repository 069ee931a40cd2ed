// Operations of the simulated vision DSP that convert images between RGB and YUV 4:2:0. In the
// latter, the chroma channels U and V have half the width and half the height of the image.

#include <algorithm>
#include <initializer_list>

#include "host/xrp/dsp/cv/CvOperations.h"
#include "host/xrp/dsp/cv/Image.h"

namespace quiren::host::xrp {
namespace {

using Params = vpu::ColorConversionParams;

// The weights of red and blue in the luma Y, which depend on the standard. Y goes from 16 to 235,
// and U and V go from 16 to 240.
struct Standard {
  double red, blue;
  double green() const { return 1 - red - blue; }
};
constexpr Standard kBt709 = {0.2126, 0.0722}, kBt601 = {0.299, 0.114};
constexpr double kLumaScale = 219.0 / 255, kChromaScale = 224.0 / 255;
constexpr double kBlackLuma = 16, kGreyChroma = 128;

// Returns the size of the range of (color - luma), for colors from 0 to 1. `weight` is the color's
// weight in the luma, so the difference goes from -(1 - weight) to 1 - weight.
constexpr double GetDifferenceRange(double weight) { return 2 * (1 - weight); }

// Returns the value of U or V for a difference between a color and the luma. The color is blue for
// U and red for V, and `weight` is its weight in the luma.
double EncodeChroma(double difference, double weight) {
  return kGreyChroma + kChromaScale * difference / GetDifferenceRange(weight);
}

// Does the reverse of EncodeChroma: returns the difference (color - luma) for a value of U or V.
// The color is blue for U and red for V, and `weight` is its weight in the luma.
double DecodeChroma(double chroma, double weight) {
  return (chroma - kGreyChroma) / kChromaScale * GetDifferenceRange(weight);
}

// Where a channel is: in which input or output of the operation, and how it lies there.
struct Channel {
  size_t slot;
  Layout layout;
};

// Where the channels of the RGB and of the YUV image lie in their buffers. A planar YUV image has a
// buffer for each channel. A semi-planar one has a buffer for Y, and another one in which U and V
// alternate.
struct Channels {
  // `modes` lists the values that the operation allows in the field `mode` of its record.
  Channels(const Params& params, std::initializer_list<uint8_t> modes, bool isPlanar) {
    constexpr uint8_t kVFirst = 4;  // the mode in which V comes before U
    Require(std::ranges::count(modes, params.mode) > 0, "there is no such conversion");
    Require(params.elemSize == 1 && (params.rgbCn == 3 || params.rgbCn == 4),
            "it takes three or four channels of bytes");
    const int64_t width = params.width, height = params.height;
    Require(width % 2 == 0 && height % 2 == 0, "its extents are odd");
    y = {width, height, params.pitchY};
    for (int64_t i = 0; i < params.rgbCn; ++i) {
      rgb.push_back({width, height, int64_t{params.pitchRgb} * params.rgbCn, Element::kUInt8,
                     params.rgbCn, i});
    }
    Layout chroma = {width / 2, height / 2, params.pitchUV};
    u = {1, chroma};
    v = {2, chroma};
    if (isPlanar) return;
    chroma.step = 2;
    u = v = {1, chroma};
    (params.mode == kVFirst ? u : v).layout.first = 1;
  }

  std::vector<Layout> rgb;
  Layout y;
  Channel u, v;
};

// Converts an RGB image to YUV. `channels` tells where the channels of both images are. Y is the
// luma, a weighted sum of red, green and blue. U tells how much blue differs from the luma, and V
// how much red does. Each pixel of U and V stands for 2 x 2 pixels of the image.
void ToYuv(const Params& params, const Call& call, const Channels& channels) {
  const Standard weights = params.spec == 0 ? kBt709 : kBt601;
  const Plane red = ReadImage(call, 0, channels.rgb[0]),
              green = ReadImage(call, 0, channels.rgb[1]),
              blue = ReadImage(call, 0, channels.rgb[2]);
  const auto getLuma = [&](int64_t x, int64_t y) {
    return weights.red * red.Row(y)[x] + weights.green() * green.Row(y)[x] +
           weights.blue * blue.Row(y)[x];
  };
  WriteImage(call, 0, channels.y,
             [&](int64_t x, int64_t y) { return kBlackLuma + kLumaScale * getLuma(x, y); });

  // Writes U or V: the mean difference between `color` and the luma in 2 x 2 pixels. `weight` is
  // the weight of this color in the luma.
  const auto writeChroma = [&](const Channel& channel, const Plane& color, double weight) {
    WriteImage(call, channel.slot, channel.layout, [&](int64_t x, int64_t y) {
      double sumOfDifferences = 0;
      for (const int64_t row : {2 * y, 2 * y + 1}) {
        for (const int64_t column : {2 * x, 2 * x + 1}) {
          sumOfDifferences += color.Row(row)[column] - getLuma(column, row);
        }
      }
      return EncodeChroma(sumOfDifferences / 4, weight);
    });
  };
  writeChroma(channels.u, blue, weights.blue);
  writeChroma(channels.v, red, weights.red);
}

// Converts a YUV image to RGB, or to RGBA, whose fourth channel is always 255. `channels` tells
// where the channels of both images are.
void ToRgb(const Params& params, const Call& call, const Channels& channels) {
  enum : size_t { kRed, kGreen, kBlue, kAlpha };
  const Standard lumaWeights = params.spec == 0 ? kBt709 : kBt601;
  const Plane yPlane = ReadImage(call, 0, channels.y),
              uPlane = ReadImage(call, channels.u.slot, channels.u.layout),
              vPlane = ReadImage(call, channels.v.slot, channels.v.layout);

  for (size_t color = 0; color < channels.rgb.size(); ++color) {
    WriteImage(call, 0, channels.rgb[color], [&](int64_t x, int64_t y) {
      if (color == kAlpha) return 255.0;

      // U and V have half as many rows and columns as the image.
      const double luma = (yPlane.Row(y)[x] - kBlackLuma) / kLumaScale;
      const double blueMinusLuma = DecodeChroma(uPlane.Row(y / 2)[x / 2], lumaWeights.blue);
      const double redMinusLuma = DecodeChroma(vPlane.Row(y / 2)[x / 2], lumaWeights.red);
      if (color == kRed) return luma + redMinusLuma;
      if (color == kBlue) return luma + blueMinusLuma;

      // The luma is the weighted mean of the three colors, so their weighted differences from it
      // add up to 0. That gives the difference of green.
      const double greenMinusLuma =
          -(lumaWeights.red * redMinusLuma + lumaWeights.blue * blueMinusLuma) /
          lumaWeights.green();
      return luma + greenMinusLuma;
    });
  }
}

}  // namespace

void RgbToPlanar(const Params& params, const Call& call) {
  ToYuv(params, call, Channels(params, {0}, /*isPlanar=*/true));
}
void RgbToSemiPlanar(const Params& params, const Call& call) {
  ToYuv(params, call, Channels(params, {1, 6}, /*isPlanar=*/false));
}
void PlanarToRgb(const Params& params, const Call& call) {
  ToRgb(params, call, Channels(params, {2}, /*isPlanar=*/true));
}
void SemiPlanarToRgb(const Params& params, const Call& call) {
  ToRgb(params, call, Channels(params, {3, 4, 8}, /*isPlanar=*/false));
}

}  // namespace quiren::host::xrp
