// Interpolates between the pixels of an image.
#pragma once

#include "host/xrp/dsp/cv/Image.h"

namespace quiren::host::xrp {

// The numbers that records have for interpolations.
enum Interpolation : uint8_t { kNearest, kLinear, kCubic };

// The pixels of a row or a column from which the value at a position is interpolated, and their
// weights: 1, 2 or 4 pixels. Positions in an image need a margin of at most 2 pixels.
struct Taps {
  Taps(double position, uint8_t interpolation);
  int64_t first;
  int count;
  double weights[4];
};

// Returns the value at the position that `x` and `y` stand for.
double Interpolate(const Plane& plane, const Taps& x, const Taps& y);

}  // namespace quiren::host::xrp
