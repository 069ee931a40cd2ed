// How operations see their pictures: as numbers, whatever they are stored as.
#pragma once

#include <vector>

#include "host/xrp/dsp/Operation.h"

namespace quiren::host::xrp {

// The first three are the codes of records.
enum class Element : int32_t { kUInt8, kInt16, kInt8, kUInt16, kInt32 };

inline Element ToElement(int32_t code) {
  Require(code >= 0 && code <= 2, "there is no such type of elements");
  return Element{code};
}
inline Element OfSize(uint8_t size) {
  Require(size == 1 || size == 2, "there are no such elements");
  return size == 1 ? Element::kUInt8 : Element::kInt16;
}

// Where one channel lies in a buffer, counted in elements.
struct Layout {
  int64_t width, height, pitch;
  Element element = Element::kUInt8;
  int64_t step = 1;   // from one pixel to the next
  int64_t first = 0;  // the channel's place in a pixel
};

// As most records say it. The one of the threshold leaves the number of channels out.
template <class Params>
Layout Source(const Params& params, Element element) {
  if constexpr (requires { params.cn; }) Require(params.cn <= 1, "it takes one channel");
  return {params.width, params.height, params.srcPitch, element};
}
template <class Params>
Layout Destination(const Params& params, Element element) {
  return {params.width, params.height, params.dstPitch, element};
}

// What lies behind a picture's border.
struct Border {
  enum Code : uint8_t { kZeros, kValue, kNearest, kMirrored };
  uint8_t code = kNearest;
  double value = 0;
};

// The numbers of one channel, and of a margin all around.
class Plane {
 public:
  Plane(int64_t width, int64_t height, int64_t margin = 0);

  int64_t width() const { return width_; }
  int64_t height() const { return height_; }
  int64_t margin() const { return margin_; }

  // The margin lies before the row's first pixel and behind its last one, as it does with rows.
  double* Row(int64_t y) { return &pixels_[Begin(y)]; }
  const double* Row(int64_t y) const { return &pixels_[Begin(y)]; }

 private:
  size_t Begin(int64_t y) const { return (y + margin_) * (width_ + 2 * margin_) + margin_; }

  int64_t width_, height_, margin_;
  std::vector<double> pixels_;
};

Plane Read(const Call& call, size_t slot, const Layout& layout, int64_t margin = 0,
           Border border = {});

// Gives `value` to this pixel, and to all that are connected with it and look the same. They end in
// the margin at the latest.
void Flood(Plane& plane, int64_t x, int64_t y, double value, bool diagonally);

// The buffer of a picture that is written, which has room for it.
void* Target(const Call& call, size_t slot, const Layout& layout);
// Rounds the numbers, and cuts them to the range of their type.
void StoreRow(const std::vector<double>& row, const Layout& layout, int64_t y, void* target);

// Writes pixel(x, y) for each pixel, in reading order.
template <class F>
void Draw(const Call& call, size_t slot, const Layout& layout, F&& pixel) {
  void* target = Target(call, slot, layout);
  std::vector<double> row(layout.width);
  for (int64_t y = 0; y < layout.height; ++y) {
    for (int64_t x = 0; x < layout.width; ++x) row[x] = pixel(x, y);
    StoreRow(row, layout, y, target);
  }
}

}  // namespace quiren::host::xrp
