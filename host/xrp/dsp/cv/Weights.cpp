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

Plane Filter(const Plane& plane, Weights alongX, Weights alongY) {
  // Returns where the window begins, relative to its pixel.
  const auto begin = [](Weights weights) { return -static_cast<int64_t>(weights.size() / 2); };
  const int64_t margin = plane.margin() + std::min(begin(alongX), begin(alongY));
  Require(margin >= 0, "a filter is larger than the margin");
  const auto addRow = [&](const double* from, double weight, double* to) {
    for (int64_t x = -margin; x < plane.width() + margin; ++x) to[x] += weight * from[x];
  };

  // Filter along x, and then the result of that along y.
  Plane across(plane.width(), plane.height(), plane.margin());
  for (int64_t y = -plane.margin(); y < plane.height() + plane.margin(); ++y) {
    for (size_t i = 0; i < alongX.size(); ++i) {
      addRow(plane.Row(y) + begin(alongX) + i, alongX[i], across.Row(y));
    }
  }
  Plane result(plane.width(), plane.height(), margin);
  for (int64_t y = -margin; y < plane.height() + margin; ++y) {
    for (size_t i = 0; i < alongY.size(); ++i) {
      addRow(across.Row(y + begin(alongY) + i), alongY[i], result.Row(y));
    }
  }
  return result;
}

}  // namespace quiren::host::xrp
