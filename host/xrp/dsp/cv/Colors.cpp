// Conversions between RGB and YUV 4:2:0, whose chroma channels U and V have half the width and
// height of the image.

#include <algorithm>
#include <initializer_list>

#include "host/xrp/dsp/cv/CvOperations.h"
#include "host/xrp/dsp/cv/Image.h"

namespace quiren::host::xrp {
namespace {

using Params = vpu::ColorConversionParams;

// The weights of red and blue in the luma. Y goes from 16 to 235, U and V from 16 to 240.
struct Standard {
  double red, blue;
  double green() const { return 1 - red - blue; }
};
constexpr Standard kBt709 = {0.2126, 0.0722}, kBt601 = {0.299, 0.114};
constexpr double kLumaScale = 219.0 / 255, kChromaScale = 224.0 / 255;

struct Channel {
  size_t slot;
  Layout layout;
};

// Where the channels of both images lie in the buffers. A planar YUV image has a buffer for each
// channel, a semi-planar one has a buffer for Y, and one in which U and V alternate.
struct Channels {
  // `modes` are the values of the field `mode` that the operation takes.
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

void ToYuv(const Params& params, const Call& call, const Channels& channels) {
  const Standard standard = params.spec == 0 ? kBt709 : kBt601;
  const Plane red = ReadImage(call, 0, channels.rgb[0]),
              green = ReadImage(call, 0, channels.rgb[1]),
              blue = ReadImage(call, 0, channels.rgb[2]);
  const auto getLuma = [&](int64_t x, int64_t y) {
    return standard.red * red.Row(y)[x] + standard.green() * green.Row(y)[x] +
           standard.blue * blue.Row(y)[x];
  };
  WriteImage(call, 0, channels.y,
             [&](int64_t x, int64_t y) { return 16 + kLumaScale * getLuma(x, y); });
  const auto writeChroma = [&](const Channel& channel, const Plane& color, double weight) {
    WriteImage(call, channel.slot, channel.layout, [&](int64_t x, int64_t y) {
      double sum = 0;
      for (const int64_t row : {2 * y, 2 * y + 1}) {
        for (const int64_t i : {2 * x, 2 * x + 1}) sum += color.Row(row)[i] - getLuma(i, row);
      }
      return 128 + kChromaScale * sum / 4 / (2 * (1 - weight));
    });
  };
  writeChroma(channels.u, blue, standard.blue);
  writeChroma(channels.v, red, standard.red);
}

void ToRgb(const Params& params, const Call& call, const Channels& channels) {
  const Standard standard = params.spec == 0 ? kBt709 : kBt601;
  const Plane lumas = ReadImage(call, 0, channels.y),
              u = ReadImage(call, channels.u.slot, channels.u.layout),
              v = ReadImage(call, channels.v.slot, channels.v.layout);
  // Returns the difference between red or blue and the luma.
  const auto getDifference = [](const Plane& chroma, double weight, int64_t x, int64_t y) {
    return (chroma.Row(y / 2)[x / 2] - 128) / kChromaScale * 2 * (1 - weight);
  };
  for (size_t i = 0; i < channels.rgb.size(); ++i) {
    WriteImage(call, 0, channels.rgb[i], [&](int64_t x, int64_t y) {
      if (i == 3) return 255.0;  // alpha
      const double luma = (lumas.Row(y)[x] - 16) / kLumaScale;
      const double red = getDifference(v, standard.red, x, y);
      const double blue = getDifference(u, standard.blue, x, y);
      if (i == 1) return luma - (standard.red * red + standard.blue * blue) / standard.green();
      return luma + (i == 0 ? red : blue);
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
