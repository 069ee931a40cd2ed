/*
 * Moves one channel of a picture between an operation's buffers and doubles. On the way in, Read
 * checks the layout, copies the pixels into a Plane and then fills its margin, so that filters can
 * look past the edges without testing coordinates. On the way out, Target checks the layout and
 * gets the buffer once, and StoreRow then converts one row at a time without checking again. Flood
 * changes a Plane in place and relies on its margin to stop.
 */
#include "host/xrp/dsp/cv/Picture.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

#include "host/kernels/Elements.h"

namespace quiren::host::xrp {
namespace {

// Calls `f` with a zero whose type matches `element`; only the type matters. All branches must
// return the same type, because the return type is deduced.
template <class F>
auto WithElement(Element element, F&& f) {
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
  return WithElement(element, [](auto zero) { return sizeof zero; });
}

// The last row ends with its last pixel.
uint64_t CountElements(const Layout& layout) {
  Require(layout.width > 0 && layout.height > 0, "a picture has no extent");
  const int64_t used = layout.width * layout.step;
  Require(layout.pitch >= used, "a picture overlaps itself");
  // The padding after the last row isn't needed: 3 rows of 5 pixels with a pitch of 8 and a step
  // of 1 take 24 - 3 = 21 elements.
  return Count(uint64_t(layout.pitch), uint64_t(layout.height)) - (layout.pitch - used);
}

// Where a row or a column of `count` takes its pixels from; -1 when from nowhere.
int64_t Find(int64_t i, int64_t count, uint8_t code) {
  if (i >= 0 && i < count) return i;
  if (code == Border::kNearest) return i < 0 ? 0 : count - 1;
  if (code != Border::kMirrored) return -1;
  // Mirroring doesn't repeat the outermost pixel. With 4 pixels the period is 6, so -1 gives 1 and
  // 4 gives min(4, 2) = 2. The lower limit of 1 avoids a division by zero for a single pixel.
  const int64_t period = std::max<int64_t>(2 * count - 2, 1);
  i = std::abs(i) % period;
  return std::min(i, period - i);
}

}  // namespace

Plane::Plane(int64_t width, int64_t height, int64_t margin)
    : width_(width), height_(height), margin_(margin) {
  constexpr int64_t kMost = int64_t{1} << 27;  // a GB
  const int64_t count = (width + 2 * margin) * (height + 2 * margin);
  Require(count <= kMost, "a picture is larger than any camera's");
  pixels_.resize(count);
}

Plane Read(const Call& call, size_t slot, const Layout& layout, int64_t margin, Border border) {
  Require(border.code <= Border::kMirrored, "there is no such border");
  const int64_t width = layout.width, height = layout.height;
  const void* data = call.In(slot, CountElements(layout), SizeOf(layout.element));
  Plane plane(width, height, margin);
  WithElement(layout.element, [&](auto zero) {
    for (int64_t y = 0; y < height; ++y) {
      const auto* from = static_cast<const decltype(zero)*>(data) + y * layout.pitch + layout.first;
      double* row = plane.Row(y);
      for (int64_t x = 0; x < width; ++x) row[x] = from[x * layout.step];
    }
  });
  const double value = border.code == Border::kValue ? border.value : 0;
  const auto extend = [&](double* row, int64_t x) {
    const int64_t found = Find(x, width, border.code);
    row[x] = found < 0 ? value : row[found];
  };
  for (int64_t y = 0; y < height; ++y) {
    for (int64_t i = 1; i <= margin; ++i) {
      extend(plane.Row(y), -i);
      extend(plane.Row(y), width - 1 + i);
    }
  }
  // This must come after the sides are filled: whole rows are copied with their side margins,
  // which also fills the corners.
  for (int64_t i = 1; i <= margin; ++i) {
    for (const int64_t y : {-i, height - 1 + i}) {
      const int64_t found = Find(y, height, border.code);
      double* begin = plane.Row(y) - margin;
      if (found < 0) {
        std::fill_n(begin, width + 2 * margin, value);
      } else {
        std::copy_n(plane.Row(found) - margin, width + 2 * margin, begin);
      }
    }
  }
  return plane;
}

// `value` must differ from the old one, or filled pixels would match again and the loop wouldn't
// end. Pixels are changed before they are queued, so none is queued twice.
void Flood(Plane& plane, int64_t x, int64_t y, double value, bool diagonally) {
  const double old = std::exchange(plane.Row(y)[x], value);
  std::vector<std::pair<int64_t, int64_t>> open = {{x, y}};
  while (!open.empty()) {
    const auto [fromX, fromY] = open.back();
    open.pop_back();
    for (int dy = -1; dy <= 1; ++dy) {
      for (int dx = -1; dx <= 1; ++dx) {
        double& pixel = plane.Row(fromY + dy)[fromX + dx];
        if (pixel != old || (dx != 0 && dy != 0 && !diagonally)) continue;
        pixel = value;
        open.emplace_back(fromX + dx, fromY + dy);
      }
    }
  }
}

void* Target(const Call& call, size_t slot, const Layout& layout) {
  return call.Out(slot, CountElements(layout), SizeOf(layout.element));
}

void StoreRow(const std::vector<double>& row, const Layout& layout, int64_t y, void* target) {
  WithElement(layout.element, [&](auto zero) {
    using T = decltype(zero);
    // Distances count elements, so the cast comes first. With a step of 3, the elements between
    // are left as they are.
    T* to = static_cast<T*>(target) + y * layout.pitch + layout.first;
    for (size_t x = 0; x < row.size(); ++x) to[x * layout.step] = kernels::Round<T>(row[x], 0);
  });
}

}  // namespace quiren::host::xrp
