#pragma once

#include "proprietary/backends/zuna/ElementSize.h"
#include "qir/Parameters.h"
#include "qir/Shape.h"

// Questions about the abilities of ZUNA 3.0's engines, which several stages of the compiler ask.

namespace quiren::zuna::V3_0 {

// Returns whether a convolution reads Float16 or Float32, but has symmetric 8-bit weights.
bool IsHybridFloatConv(qir::DataType input, qir::DataType filter);

// Returns whether the pooling engine can't move a window of this size by `stride` over an image. It
// can normally still compute the pool if the window is the whole image.
bool IsPoolWindowUnsupported(NNSize window, NNSize stride);

// A number in the form that commands for resizes need: multiplied by 2^23, as an integer of 37 bits
// in two's complement. `low` has the lower 32 bits, and `high` the others. A command holds all 37
// bits of the position of the first pixel, but only the lower 32 bits of the scale.
struct FixedPoint23 {
  uint32_t low = 0;
  uint8_t high = 0;  // the upper five bits
  bool operator==(const FixedPoint23&) const = default;
};
// Returns `value` as a FixedPoint23, rounded away from 0.
FixedPoint23 EncodePoolRecip(double value);

// Return whether the second operand of an element-wise operation has a single channel, or a single
// image in its batch, which the engine must repeat to match the first operand. Return false if
// the operands differ in height or width, or have a dynamic extent.
bool IsChannelBroadcast(const qir::Dimensions& first, const qir::Dimensions& second);
bool IsBatchBroadcast(const qir::Dimensions& first, const qir::Dimensions& second);

}  // namespace quiren::zuna::V3_0
