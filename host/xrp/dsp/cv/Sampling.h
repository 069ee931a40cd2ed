// What a picture shows between its pixels.
#pragma once

#include "host/xrp/dsp/cv/Picture.h"

namespace quiren::host::xrp {

// As records call it.
enum Interpolation : uint8_t { kNearest, kLinear, kCubic };

// The pixels of a row or a column that a place takes its value from: at most one before it and two
// behind it.
struct Taps {
  Taps(double place, uint8_t interpolation);
  int64_t first;
  int count;
  double weights[4];
};

double Sample(const Plane& plane, const Taps& x, const Taps& y);

}  // namespace quiren::host::xrp
