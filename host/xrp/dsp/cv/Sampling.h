// Functions that interpolate between the pixels of an image.
#pragma once

#include "host/xrp/dsp/cv/Image.h"

namespace quiren::host::xrp {

// The kinds of interpolation, by the numbers that command records have for them.
enum Interpolation : uint8_t { kNearest, kLinear, kCubic };

// The value at a position between pixels is interpolated from 1, 2 or 4 pixels of a row or column.
// This tells which ones, and their weights. For positions in an image, they lie at most 2 pixels
// beyond its edges.
struct Taps {
  Taps(double position, uint8_t interpolation);
  int64_t first;
  int count;
  double weights[4];
};

// Returns the interpolated value of an image. `x` and `y` have the columns and rows that it is
// interpolated from.
double Interpolate(const Plane& plane, const Taps& x, const Taps& y);

}  // namespace quiren::host::xrp
