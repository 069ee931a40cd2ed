// Separable filters, in which each weight is the product of a weight along x and a weight along y.
#pragma once

#include <span>

#include "host/xrp/dsp/cv/Image.h"

namespace quiren::host::xrp {

using Weights = std::span<const double>;

double Sum(Weights weights);

// The weights of a window along one axis, not normalised: `smooth` for a Gaussian blur, and
// `slope` for the slope of the image.
struct Kernel {
  Weights smooth, slope;
  int64_t size() const { return static_cast<int64_t>(smooth.size()); }
  int64_t radius() const { return size() / 2; }
};

// Returns the kernel for a code in a command record: 0, 1 and 2 stand for windows of 3, 5 and 7
// pixels.
Kernel ToKernel(uint8_t code);

// Filters an image. Each pixel is computed from those around it, so the margin of the result is
// narrower than that of `plane`, by half the number of weights.
Plane Filter(const Plane& plane, Weights alongX, Weights alongY);

// The slopes of an image along x and y.
struct Slopes {
  Plane x, y;
};
inline Slopes GetSlopes(const Plane& plane, const Kernel& kernel) {
  return {Filter(plane, kernel.slope, kernel.smooth), Filter(plane, kernel.smooth, kernel.slope)};
}

}  // namespace quiren::host::xrp
