// Reads and writes the images of operations. In between they are planes of doubles, whatever the
// type of their elements in memory.
#pragma once

#include <vector>

#include "host/xrp/dsp/Operation.h"

namespace quiren::host::xrp {

// The type of an image's elements. Records can name the first three by these numbers.
enum class Element : int32_t { kUInt8, kInt16, kInt8, kUInt16, kInt32 };

// Returns the type that a record names by its number.
inline Element ToElement(int32_t code) {
  Require(code >= 0 && code <= 2, "there is no such type of elements");
  return Element{code};
}
// Returns the type that a record names by its size in bytes.
inline Element ElementOfSize(uint8_t size) {
  Require(size == 1 || size == 2, "there are no such elements");
  return size == 1 ? Element::kUInt8 : Element::kInt16;
}

// How one channel of an image lies in its buffer. All distances are in elements.
struct Layout {
  int64_t width, height;
  int64_t pitch;  // from one row to the next
  Element element = Element::kUInt8;
  int64_t step = 1;   // from one pixel to the next
  int64_t first = 0;  // from the start of a pixel to this channel
};

// Return the layout of an operation's input or output, for the records that name extents and
// pitches alike. Not all of them have the number of channels, `cn`.
template <class Params>
Layout GetSourceLayout(const Params& params, Element element) {
  if constexpr (requires { params.cn; }) Require(params.cn <= 1, "it takes one channel");
  return {params.width, params.height, params.srcPitch, element};
}
template <class Params>
Layout GetDestinationLayout(const Params& params, Element element) {
  return {params.width, params.height, params.dstPitch, element};
}

// Which values operations see beyond the edges of an image: zeros, `value`, the nearest pixel, or
// the image mirrored at its outermost pixels.
struct Border {
  enum Code : uint8_t { kZeros, kValue, kNearest, kMirrored };
  uint8_t code = kNearest;
  double value = 0;
};

// One channel of an image, with a margin of further pixels on all sides. Pixels in the margin have
// coordinates below 0, or from width() or height() on.
class Plane {
 public:
  Plane(int64_t width, int64_t height, int64_t margin = 0);

  int64_t width() const { return width_; }
  int64_t height() const { return height_; }
  int64_t margin() const { return margin_; }

  // Returns pixel 0 of a row, which can be in the margin.
  double* Row(int64_t y) { return &pixels_[GetRowStart(y)]; }
  const double* Row(int64_t y) const { return &pixels_[GetRowStart(y)]; }

 private:
  size_t GetRowStart(int64_t y) const { return (y + margin_) * (width_ + 2 * margin_) + margin_; }

  int64_t width_, height_, margin_;
  std::vector<double> pixels_;
};

// Reads an input. `border` gives the values of the margin.
Plane ReadImage(const Call& call, size_t slot, const Layout& layout, int64_t margin = 0,
                Border border = {});

// Sets the pixel at (x, y) to `value`, and with it the whole region of pixels that have the same
// value and are connected, also across corners if `diagonally`. The region mustn't reach into the
// outermost pixels of the margin.
void FloodFill(Plane& plane, int64_t x, int64_t y, double value, bool diagonally);

// Returns the memory of an output. Fails unless it has room for the image.
void* GetTarget(const Call& call, size_t slot, const Layout& layout);
// Writes a row of an image. Numbers are rounded, and limited to the range of the elements' type.
void StoreRow(const std::vector<double>& row, const Layout& layout, int64_t y, void* target);

// Writes an image to an output: pixel(x, y) for each pixel, row by row from the left to the right.
template <class F>
void WriteImage(const Call& call, size_t slot, const Layout& layout, F&& pixel) {
  void* target = GetTarget(call, slot, layout);
  std::vector<double> row(layout.width);
  for (int64_t y = 0; y < layout.height; ++y) {
    for (int64_t x = 0; x < layout.width; ++x) row[x] = pixel(x, y);
    StoreRow(row, layout, y, target);
  }
}

}  // namespace quiren::host::xrp
