// Filters whose weights are the product of those along x and those along y.
#pragma once

#include <span>

#include "host/xrp/dsp/cv/Picture.h"

namespace quiren::host::xrp {

using Weights = std::span<const double>;

double Sum(Weights weights);

struct Kernel {
  Weights smooth, slope;
  int64_t size() const { return static_cast<int64_t>(smooth.size()); }
  int64_t radius() const { return size() / 2; }
};

// Records know three sizes by a code: 3, 5 and 7.
Kernel ToKernel(uint8_t code);

// The margin becomes narrower by half the number of weights.
Plane Filter(const Plane& plane, Weights alongX, Weights alongY);

struct Slopes {
  Plane x, y;
};
inline Slopes GetSlopes(const Plane& plane, const Kernel& kernel) {
  return {Filter(plane, kernel.slope, kernel.smooth), Filter(plane, kernel.smooth, kernel.slope)};
}

}  // namespace quiren::host::xrp
