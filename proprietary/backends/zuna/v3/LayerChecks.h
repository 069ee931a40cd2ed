#pragma once

#include "proprietary/backends/zuna/ElementSize.h"
#include "qir/Parameters.h"
#include "qir/Shape.h"

// What the engines of ZUNA 3.0 do by themselves, as support checks, conversions, weight layouts and
// encoders all need to know.

namespace quiren::zuna::V3_0 {

// Returns whether a convolution reads floats, but has a filter of symmetric 8-bit weights.
bool IsHybridFloatConv(qir::DataType input, qir::DataType filter);

// Returns whether the pooling engine can't slide a window of this size in these steps. A pool with
// such a window runs only if the window covers the whole image.
bool IsPoolWindowUnsupported(NNSize window, NNSize stride);

// value * 2^23 as an integer of 37 bits in two's complement. Commands for resizes hold the place of
// the first pixel like that, and of the scale only the lower 32 bits. Fractions are rounded away
// from 0.
struct FixedPoint23 {
  uint32_t low = 0;
  uint8_t high = 0;  // the upper five bits
  bool operator==(const FixedPoint23&) const = default;
};
FixedPoint23 EncodePoolRecip(double value);

// Return whether the element-wise engine repeats the only channel, or the only image, of its second
// operand for all those of the first one.
bool IsChannelBroadcast(const qir::Dimensions& first, const qir::Dimensions& second);
bool IsBatchBroadcast(const qir::Dimensions& first, const qir::Dimensions& second);

}  // namespace quiren::zuna::V3_0
