#include "host/xrp/dsp/cv/Sampling.h"

#include <cmath>

namespace quiren::host::xrp {

// Chooses the pixels of a row or column from which the value at `position` is interpolated, and
// their weights.
Taps::Taps(double position, uint8_t interpolation) {
  Require(interpolation <= kCubic, "there is no such interpolation");
  if (interpolation == kNearest) position = std::floor(position + 0.5);
  const double begin = std::floor(position), t = position - begin;
  first = static_cast<int64_t>(begin);
  if (interpolation != kCubic) {
    count = interpolation == kNearest ? 1 : 2;
    weights[0] = 1 - t;
    weights[1] = t;
    return;
  }

  // Cubic interpolation, which has a parameter a. `near` returns the weight of a pixel whose
  // distance d from the position is below 1, and `far` the weight of one at a distance from 1 to 2.
  constexpr double a = -0.75;
  const auto near = [](double d) { return ((a + 2) * d - (a + 3)) * d * d + 1; };
  const auto far = [](double d) { return ((a * d - 5 * a) * d + 8 * a) * d - 4 * a; };
  --first;
  count = 4;
  weights[0] = far(1 + t);
  weights[1] = near(t);
  weights[2] = near(1 - t);
  weights[3] = far(2 - t);
}

double Interpolate(const Plane& plane, const Taps& x, const Taps& y) {
  double sum = 0;
  for (int j = 0; j < y.count; ++j) {
    const double* row = plane.Row(y.first + j) + x.first;
    for (int i = 0; i < x.count; ++i) sum += y.weights[j] * x.weights[i] * row[i];
  }
  return sum;
}

}  // namespace quiren::host::xrp
