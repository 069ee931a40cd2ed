#pragma once

#include "proprietary/backends/zuna/ElementSize.h"
#include "qir/Parameters.h"
#include "qir/Shape.h"

// Small questions that support checks, conversions, weight layouts and encoders all ask.

namespace quiren::zuna::V3_0 {

// A convolution on halves whose filter has 8 bits.
bool IsHybridFloatConv(qir::DataType input, qir::DataType filter);

// Whether the pooling engine can't move the window, and has to see the whole picture at once.
bool IsPoolWindowUnsupported(NNSize window, NNSize stride);

// value * 2^23 in 37 bits, two's complement. Fractions are rounded away from 0.
struct FixedPoint23 {
  uint32_t low = 0;
  uint8_t high = 0;  // five bits
  bool operator==(const FixedPoint23&) const = default;
};
FixedPoint23 EncodePoolRecip(double value);

// Whether the engine repeats the second operand's only channel, or its only picture, by itself.
bool IsChannelBroadcast(const qir::Dimensions& first, const qir::Dimensions& second);
bool IsBatchBroadcast(const qir::Dimensions& first, const qir::Dimensions& second);

}  // namespace quiren::zuna::V3_0
