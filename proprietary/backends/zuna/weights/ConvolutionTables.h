#pragma once

#include <cstdint>
#include <vector>

#include "common/TargetId.h"
#include "proprietary/backends/zuna/weights/ConstantElements.h"
#include "qir/Layers.h"

// Tables that a convolution reads beside its filter, normally with one entry for each output
// channel: biases, factors and zero points.

namespace quiren::zuna {

// What the tables are computed from. The shapes and the bytes of the constants must outlive this
// struct, which only refers to them.
//
// The filter of a transposed convolution can have several outputs for each channel of the result,
// one for each phase (see PhaseFilters.h). These outputs share the scale, the zero point and the
// bias of their channel. With 3 channels and 4 phases, for example, the outputs 0, 3, 6 and 9
// belong to channel 0.
struct ConvolutionOperands {
  ConvolutionOperands(const qir::Shape& inputType, const qir::Shape& filterType,
                      const qir::Shape& outputType)
      : input(inputType), filter(filterType), output(outputType) {}
  ConvolutionOperands(const qir::ConvolutionBase& layer);  // NOLINT: converts

  const qir::Shape &input, &filter, &output;
  Elements weights;  // empty if the network computes the filter
  Elements bias;
  bool isDepthwise = false;
  uint32_t filterDepth = 1;  // of a 3-D filter, whose first extent is depth * channels
};

// The factor that brings the sum of products to the scale of the result, as a command holds it. For
// integers it is multiplier * 2^(-31 - shift). Where floats are involved, it also has an exponent.
struct SumsFactor {
  int32_t multiplier = 0;
  int32_t shift = 0;
  int32_t exponent = 0;
  int32_t zeroPoint = 0;
};
// Returns the factor that brings the sums of one output channel to the scale of the result.
// Commands don't need it if input, filter and output are floats.
SumsFactor GetSumsFactor(compiler::TargetId::Kind target, const ConvolutionOperands& operands,
                         uint32_t channel);

// Returns what the accelerator adds to the sums: the bias, and a correction for the input's zero
// point, which the accelerator doesn't subtract before it multiplies. The entries are integers, or
// the bits of 32-bit floats if the input is a float.
//
// Sums of 16-bit data are shifted right by `accumulatorShift` before the bias is added, so the bias
// is shifted, too.
std::vector<int32_t> MakeBiasTable(const ConvolutionOperands& operands, uint8_t accumulatorShift);
// Returns whether a convolution needs a bias table, because any of its entries can differ from 0.
bool NeedsBiasTable(const qir::ConvolutionBase& layer);
// Returns whether the bias is a constant with an element that isn't 0.
bool HasNonZeroBias(const qir::ConvolutionBase& layer);

// Return the zero points of the filter, and the multipliers and shifts that follow from
// GetSumsFactor. Commands only need these tables if the filter has a scale for each channel.
// `channels` is the number of entries.
std::vector<uint8_t> MakeFilterZeroPoints(const ConvolutionOperands& operands, uint32_t channels);
std::vector<int32_t> MakeMultiplierTable(compiler::TargetId::Kind target,
                                         const ConvolutionOperands& operands, uint32_t channels);
std::vector<uint8_t> MakeShiftTable(compiler::TargetId::Kind target,
                                    const ConvolutionOperands& operands, uint32_t channels,
                                    uint8_t accumulatorShift);

}  // namespace quiren::zuna
