#include "host/xrp/dsp/cv/Image.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

#include "host/kernels/Elements.h"

namespace quiren::host::xrp {
namespace {

// Returns f(0), where the 0 has the C++ type that `element` stands for, such as uint8_t for
// Element::kUInt8. So `f` can be a generic lambda that uses the type of its argument.
template <class F>
auto CallWithType(Element element, F&& f) {
  switch (element) {
    case Element::kUInt8:
      return f(uint8_t{});
    case Element::kInt16:
      return f(int16_t{});
    case Element::kInt8:
      return f(int8_t{});
    case Element::kUInt16:
      return f(uint16_t{});
    default:
      return f(int32_t{});
  }
}

size_t SizeOf(Element element) {
  return CallWithType(element, [](auto zero) { return sizeof zero; });
}

// Returns how many elements an image takes in its buffer, from its first pixel to its last one.
// There can be padding between its rows.
uint64_t CountElements(const Layout& layout) {
  Require(layout.width > 0 && layout.height > 0, "a picture has no extent");
  const int64_t rowSize = layout.width * layout.step;
  Require(layout.pitch >= rowSize, "a picture overlaps itself");
  return Count(uint64_t(layout.pitch), uint64_t(layout.height)) - (layout.pitch - rowSize);
}

constexpr int64_t kNoPixel = -1;

// Returns which of the `count` pixels of a row or column gives the value at position `i`, which can
// lie beyond its ends. `code` is a Border::Code. Returns kNoPixel if `i` lies beyond the ends and
// `code` asks for a fixed value there.
int64_t GetRepeatedPixel(int64_t i, int64_t count, uint8_t code) {
  if (i >= 0 && i < count) return i;
  if (code == Border::kNearest) return i < 0 ? 0 : count - 1;
  if (code != Border::kMirrored) return kNoPixel;
  // An image that is mirrored at both ends, again and again, repeats itself after `period` pixels.
  const int64_t period = std::max<int64_t>(2 * count - 2, 1);
  i = std::abs(i) % period;
  return std::min(i, period - i);
}

// Copies one channel of an image from a buffer to `plane`. Doesn't fill the margin of `plane`.
void CopyPixels(const void* buffer, const Layout& layout, Plane& plane) {
  CallWithType(layout.element, [&](auto zero) {
    using T = decltype(zero);
    for (int64_t y = 0; y < layout.height; ++y) {
      const T* from = static_cast<const T*>(buffer) + y * layout.pitch + layout.first;
      double* row = plane.Row(y);
      for (int64_t x = 0; x < layout.width; ++x) row[x] = from[x * layout.step];
    }
  });
}

// Fills the margin of `plane` with the values that `border` asks for.
void FillMargin(Plane& plane, Border border) {
  const int64_t width = plane.width(), height = plane.height(), margin = plane.margin();
  // The value of pixels in the margin that don't repeat a pixel of the image.
  const double fixedValue = border.code == Border::kValue ? border.value : 0;

  // Extend the rows of the image to the left and to the right.
  const auto fillPixel = [&](double* row, int64_t x) {
    const int64_t repeated = GetRepeatedPixel(x, width, border.code);
    row[x] = repeated == kNoPixel ? fixedValue : row[repeated];
  };
  for (int64_t y = 0; y < height; ++y) {
    for (int64_t i = 1; i <= margin; ++i) {
      fillPixel(plane.Row(y), -i);
      fillPixel(plane.Row(y), width - 1 + i);
    }
  }

  // Fill the rows above and below the image.
  for (int64_t i = 1; i <= margin; ++i) {
    for (const int64_t y : {-i, height - 1 + i}) {
      const int64_t repeated = GetRepeatedPixel(y, height, border.code);
      double* begin = plane.Row(y) - margin;
      if (repeated == kNoPixel) {
        std::fill_n(begin, width + 2 * margin, fixedValue);
      } else {
        std::copy_n(plane.Row(repeated) - margin, width + 2 * margin, begin);
      }
    }
  }
}

}  // namespace

Plane::Plane(int64_t width, int64_t height, int64_t margin)
    : width_(width), height_(height), margin_(margin) {
  constexpr int64_t kMaxPixels = int64_t{1} << 27;  // 1 GB of doubles
  const int64_t count = (width + 2 * margin) * (height + 2 * margin);
  Require(count <= kMaxPixels, "a picture is larger than any camera's");
  pixels_.resize(count);
}

// Reads one channel of an image from an operation's input, and adds `margin` pixels on all sides.
// Filters need them for windows that reach beyond the image. `border` tells which values they have.
Plane ReadImage(const Call& call, size_t slot, const Layout& layout, int64_t margin,
                Border border) {
  Require(border.code <= Border::kMirrored, "there is no such border");
  const void* data = call.GetInput(slot, CountElements(layout), SizeOf(layout.element));
  Plane plane(layout.width, layout.height, margin);
  CopyPixels(data, layout, plane);
  FillMargin(plane, border);
  return plane;
}

// Sets the pixel at (x, y) to `value`, and also all pixels that have the same old value and are
// connected with it. `diagonally` tells whether pixels that only touch at a corner are connected.
// The margin of `plane` must have other values: nothing else stops the filling at the edges.
void FloodFill(Plane& plane, int64_t x, int64_t y, double value, bool diagonally) {
  const double oldValue = std::exchange(plane.Row(y)[x], value);
  // Pixels that are filled, but whose neighbours weren't checked yet.
  std::vector<std::pair<int64_t, int64_t>> pending = {{x, y}};
  while (!pending.empty()) {
    const auto [fromX, fromY] = pending.back();
    pending.pop_back();
    for (int dy = -1; dy <= 1; ++dy) {
      for (int dx = -1; dx <= 1; ++dx) {
        double& pixel = plane.Row(fromY + dy)[fromX + dx];
        if (pixel != oldValue || (dx != 0 && dy != 0 && !diagonally)) continue;
        pixel = value;
        pending.emplace_back(fromX + dx, fromY + dy);
      }
    }
  }
}

void* GetTarget(const Call& call, size_t slot, const Layout& layout) {
  return call.GetOutput(slot, CountElements(layout), SizeOf(layout.element));
}

void StoreRow(const std::vector<double>& row, const Layout& layout, int64_t y, void* target) {
  CallWithType(layout.element, [&](auto zero) {
    using T = decltype(zero);
    T* to = static_cast<T*>(target) + y * layout.pitch + layout.first;
    for (size_t x = 0; x < row.size(); ++x) to[x * layout.step] = kernels::Round<T>(row[x], 0);
  });
}

}  // namespace quiren::host::xrp
