// Reads and writes the images of operations. Operations compute with planes of doubles, whatever
// type the elements have in memory.
#pragma once

#include <vector>

#include "host/xrp/dsp/Operation.h"

namespace quiren::host::xrp {

// The type of an image's elements. Command records use the numbers of the first three types.
enum class Element : int32_t { kUInt8, kInt16, kInt8, kUInt16, kInt32 };

// Returns the type of an image's elements by its number in a command record.
inline Element ToElement(int32_t code) {
  Require(code >= 0 && code <= 2, "there is no such type of elements");
  return Element{code};
}
// Returns the type of an image's elements by the size of one element in bytes, for command records
// that only have this size.
inline Element GetElementOfSize(uint8_t size) {
  Require(size == 1 || size == 2, "there are no such elements");
  return size == 1 ? Element::kUInt8 : Element::kInt16;
}

// How one channel of an image lies in its buffer. All distances are counted in elements.
struct Layout {
  int64_t width, height;
  int64_t pitch;  // from one row to the next
  Element element = Element::kUInt8;
  int64_t step = 1;   // from one pixel to the next
  int64_t first = 0;  // from the start of a pixel to this channel
};

// Return the layout of an operation's input or output, for records with the fields `width`,
// `height`, `srcPitch` and `dstPitch`. If a record also has the number of channels, `cn`, the
// source mustn't have several.
template <class Params>
Layout GetSourceLayout(const Params& params, Element element) {
  if constexpr (requires { params.cn; }) Require(params.cn <= 1, "it takes one channel");
  return {params.width, params.height, params.srcPitch, element};
}
template <class Params>
Layout GetDestinationLayout(const Params& params, Element element) {
  return {params.width, params.height, params.dstPitch, element};
}

// The values that operations see beyond the edges of an image: zeros, `value`, the nearest pixel,
// or the image mirrored at its outermost pixels.
struct Border {
  enum Code : uint8_t { kZeros, kValue, kNearest, kMirrored };
  uint8_t code = kNearest;
  double value = 0;
};

// One channel of an image, with a margin of further pixels on all sides. The image has the columns
// 0 to width() - 1 and the rows 0 to height() - 1. Pixels in the margin have coordinates outside of
// these ranges, such as column -1.
class Plane {
 public:
  Plane(int64_t width, int64_t height, int64_t margin = 0);

  int64_t width() const { return width_; }
  int64_t height() const { return height_; }
  int64_t margin() const { return margin_; }

  // Returns the address of pixel 0 in a row. The row can be in the margin.
  double* Row(int64_t y) { return &pixels_[GetRowStart(y)]; }
  const double* Row(int64_t y) const { return &pixels_[GetRowStart(y)]; }

 private:
  size_t GetRowStart(int64_t y) const { return (y + margin_) * (width_ + 2 * margin_) + margin_; }

  int64_t width_, height_, margin_;
  std::vector<double> pixels_;
};

// Reads an operation's input. The margin has the values that `border` says.
Plane ReadImage(const Call& call, size_t slot, const Layout& layout, int64_t margin = 0,
                Border border = {});

// Sets the pixel at (x, y) to `value`, and also all pixels that have the same old value and are
// connected with it. If `diagonally` is true, pixels that only touch at a corner are connected,
// too. `value` must differ from the old value, and `plane` needs a margin without the old value.
void FloodFill(Plane& plane, int64_t x, int64_t y, double value, bool diagonally);

// Returns the memory of an operation's output. Throws a Failure if the image can't be stored there,
// for example because there is no room.
void* GetTarget(const Call& call, size_t slot, const Layout& layout);
// Writes a row of an image. Numbers are rounded, and limited to the range of the elements' type.
void StoreRow(const std::vector<double>& row, const Layout& layout, int64_t y, void* target);

// Writes an image to an operation's output. Calls pixel(x, y) for the value of each pixel, row by
// row, from left to right.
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
