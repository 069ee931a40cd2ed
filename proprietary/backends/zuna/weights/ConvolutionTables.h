#pragma once

#include <cstdint>
#include <vector>

#include "common/TargetId.h"
#include "proprietary/backends/zuna/weights/ConstantElements.h"
#include "qir/Layers.h"

// What a convolution needs of its outputs beside the filter, one entry each.

namespace quiren::zuna {

// What the tables are made of. The types belong to someone else.
//
// The outputs of a filter may be several slices: then scales, zero points and biases, of which
// there is one for each output of the convolution, hold for all slices.
struct ConvolutionOperands {
  ConvolutionOperands(const qir::Shape& inputType, const qir::Shape& filterType,
                      const qir::Shape& outputType)
      : input(inputType), filter(filterType), output(outputType) {}
  ConvolutionOperands(const qir::ConvolutionBase& layer);  // NOLINT: converts

  const qir::Shape &input, &filter, &output;
  Elements weights;  // nothing for a filter that the network computes
  Elements bias;
  bool isDepthwise = false;
  uint32_t filterDepth = 1;  // how many of the filter's outputs are layers of the same one
};

// Brings sums to the scale of the result: multiplier * 2^(-31 - shift), and for floats an exponent.
struct SumsFactor {
  int32_t multiplier = 0;
  int32_t shift = 0;
  int32_t exponent = 0;
  int32_t zeroPoint = 0;
};
// The factor of the channel whose filter has scale number `channel`. Floats that stay floats need
// none, unless the filter is quantised.
SumsFactor GetSumsFactor(compiler::TargetId::Kind target, const ConvolutionOperands& operands,
                         uint32_t channel);

// The bias, with what makes up for the input's zero point: the accelerator multiplies codes as they
// are stored. Sums of 16-bit data are shifted before it comes on top. Integers, or the bits of
// floats where the convolution reads floats.
std::vector<int32_t> MakeBiasTable(const ConvolutionOperands& operands, uint8_t accumulatorShift);
// Whether there is anything to add.
bool NeedsBiasTable(const qir::ConvolutionBase& layer);
// A constant bias that isn't all zero.
bool HasNonZeroBias(const qir::ConvolutionBase& layer);

// For filters that are quantised per channel.
std::vector<uint8_t> MakeFilterZeroPoints(const ConvolutionOperands& operands, uint32_t channels);
std::vector<int32_t> MakeMultiplierTable(compiler::TargetId::Kind target,
                                         const ConvolutionOperands& operands, uint32_t channels);
std::vector<uint8_t> MakeShiftTable(compiler::TargetId::Kind target,
                                    const ConvolutionOperands& operands, uint32_t channels,
                                    uint8_t accumulatorShift);

}  // namespace quiren::zuna
