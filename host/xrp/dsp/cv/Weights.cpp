#include "host/xrp/dsp/cv/Weights.h"

#include <iterator>
#include <numeric>

namespace quiren::host::xrp {
namespace {

constexpr double kSmooth3[] = {1, 2, 1}, kSlope3[] = {-1, 0, 1};
constexpr double kSmooth5[] = {1, 4, 6, 4, 1}, kSlope5[] = {-1, -2, 0, 2, 1};
constexpr double kSmooth7[] = {1, 6, 15, 20, 15, 6, 1}, kSlope7[] = {-1, -4, -5, 0, 5, 4, 1};
constexpr Kernel kKernels[] = {{kSmooth3, kSlope3}, {kSmooth5, kSlope5}, {kSmooth7, kSlope7}};

}  // namespace

double Sum(Weights weights) { return std::accumulate(weights.begin(), weights.end(), 0.0); }

Kernel ToKernel(uint8_t code) {
  Require(code < std::size(kKernels), "there is no window of this size");
  return kKernels[code];
}

// Filters an image: each pixel becomes a weighted sum of the pixels in a window around it. A pixel
// in column i and row j of the window has the weight alongX[i] * alongY[j]. So it is enough to
// filter each row with `alongX`, and then each column of the result with `alongY`.
//
// The windows reach into the margin, the further pixels that `plane` has on all sides of the image.
// The result has a smaller margin, or none.
Plane Filter(const Plane& plane, Weights alongX, Weights alongY) {
  const auto radiusX = static_cast<int64_t>(alongX.size() / 2);
  const auto radiusY = static_cast<int64_t>(alongY.size() / 2);
  const int64_t resultMargin = plane.margin() - std::max(radiusX, radiusY);
  Require(resultMargin >= 0, "a filter is larger than the margin");

  // Adds the pixels of the row `from`, multiplied by `weight`, to those of the row `to`.
  const auto addRow = [&](const double* from, double weight, double* to) {
    for (int64_t x = -resultMargin; x < plane.width() + resultMargin; ++x) {
      to[x] += weight * from[x];
    }
  };

  // Filter each row, also in the margin, since windows along y reach there. With 3 weights, for
  // example, pixel x of a filtered row is
  // alongX[0] * row[x - 1] + alongX[1] * row[x] + alongX[2] * row[x + 1].
  Plane filteredRows(plane.width(), plane.height(), plane.margin());
  for (int64_t y = -plane.margin(); y < plane.height() + plane.margin(); ++y) {
    for (size_t i = 0; i < alongX.size(); ++i) {
      const double* shiftedRow = plane.Row(y) - radiusX + i;
      addRow(shiftedRow, alongX[i], filteredRows.Row(y));
    }
  }

  // Filter each column. The first of 3 weights is for the row above.
  Plane result(plane.width(), plane.height(), resultMargin);
  for (int64_t y = -resultMargin; y < plane.height() + resultMargin; ++y) {
    for (size_t j = 0; j < alongY.size(); ++j) {
      addRow(filteredRows.Row(y - radiusY + j), alongY[j], result.Row(y));
    }
  }
  return result;
}

}  // namespace quiren::host::xrp
