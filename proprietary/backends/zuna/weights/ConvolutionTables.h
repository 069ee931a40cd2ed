#pragma once

#include <cstdint>
#include <vector>

#include "common/TargetId.h"
#include "qir/Layers.h"

// What a convolution needs of its outputs beside the filter, one entry each.

namespace quiren::zuna::V1_X {

// Brings sums to the scale of the result: multiplier * 2^(-31 - shift), and for floats an exponent.
struct SumsFactor {
  int32_t multiplier = 0;
  int32_t shift = 0;
  int32_t exponent = 0;
  int32_t zeroPoint = 0;
};
// The factor of the channel whose filter has scale number `channel`. Floats that stay floats need
// none: it is for layers with a quantised input or result.
SumsFactor GetSumsFactor(compiler::TargetId::Kind target, const qir::ConvolutionBase& layer,
                         uint32_t channel);

// The bias, with what makes up for the input's zero point: the accelerator multiplies codes as they
// are stored. Sums of 16-bit data are shifted before it comes on top. Integers, or the bits of
// floats where the convolution reads floats.
std::vector<int32_t> MakeBiasTable(const qir::ConvolutionBase& layer, uint8_t accumulatorShift);
// Whether there is anything to add.
bool NeedsBiasTable(const qir::ConvolutionBase& layer);
// A constant bias that isn't all zero.
bool HasNonZeroBias(const qir::ConvolutionBase& layer);

// For filters that are quantised per channel.
std::vector<uint8_t> MakeFilterZeroPoints(const qir::ConvolutionBase& layer, uint32_t channels);
std::vector<int32_t> MakeMultiplierTable(compiler::TargetId::Kind target,
                                         const qir::ConvolutionBase& layer, uint32_t channels);
std::vector<uint8_t> MakeShiftTable(compiler::TargetId::Kind target,
                                    const qir::ConvolutionBase& layer, uint32_t channels,
                                    uint8_t accumulatorShift);

}  // namespace quiren::zuna::V1_X
