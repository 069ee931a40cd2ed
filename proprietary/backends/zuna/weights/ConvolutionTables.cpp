#include "proprietary/backends/zuna/weights/ConvolutionTables.h"

#include <algorithm>
#include <bit>

#include "proprietary/backends/zuna/RequantMultiplier.h"
#include "proprietary/backends/zuna/weights/ConstantElements.h"
#include "qir/LayerQueries.h"

namespace quiren::zuna {
namespace {

// Operands of every convolution and fully connected layer.
enum Operand : uint32_t { kInput, kFilter, kBias };

const qir::Constant* GetConstantBias(const qir::ConvolutionBase& layer) {
  return layer.GetNumInputs() > 2 ? AsConstant(layer.GetInput(kBias)) : nullptr;
}

// Returns the scale, zero point or bias for output number `i` of a filter. `values` has one for all
// outputs, or one for each channel of the result. The outputs of a 3-D filter go through all
// channels once for each slice of its depth.
template <typename T>
T GetEntry(llvm::ArrayRef<T> values, size_t i) {
  return values[i % values.size()];
}

// Returns the sum of the weights of each output, or zeros if the network computes the weights.
// AddZeroPointCorrection needs these sums. They may wrap around, like those of the accelerator.
std::vector<uint32_t> SumWeights(const ConvolutionOperands& operands, size_t outputs) {
  const size_t weightsPerOutput = operands.filter.GetNumElements() / outputs;
  std::vector<uint32_t> sums(outputs);
  WithElements(operands.weights, [&](auto weights) {
    if (weights.size() < weightsPerOutput * outputs) return;

    // The outputs are the innermost axis of a depthwise filter, and the outermost one of any other.
    if (operands.isDepthwise) {
      const size_t count = weightsPerOutput * outputs;
      for (size_t i = 0; i < count; ++i) sums[i % outputs] += ToInteger(weights[i]);
      return;
    }

    for (size_t i = 0; i < outputs; ++i) {
      const auto ofOutput = weights.slice(i * weightsPerOutput, weightsPerOutput);
      for (const auto& weight : ofOutput) sums[i] += ToInteger(weight);
    }
  });
  return sums;
}

// The accelerator doesn't subtract the input's zero point from the elements that it multiplies. The
// bias makes up for that. For each output, this adds to the bias:
//   input zero point * (filter zero point * number of weights - sum of weights)
// The arithmetic has 32 bits and may wrap around, like that of the accelerator. If the network
// computes the weights, their sum isn't known here: ZUNA 3.0 then subtracts the zero point by
// itself.
void AddZeroPointCorrection(const ConvolutionOperands& operands, std::vector<int32_t>& table) {
  const uint32_t inputZeroPoint = operands.input.GetZeroPoint();
  if (inputZeroPoint == 0 || table.empty()) return;

  const std::vector<uint32_t> weightSums = SumWeights(operands, table.size());
  const uint32_t weightsPerOutput = operands.filter.GetNumElements() / table.size();
  const auto filterZeroPoints = operands.filter.quant.GetZeroPoints();
  for (size_t i = 0; i < table.size(); ++i) {
    const uint32_t filterZeroPoint = GetEntry(filterZeroPoints, i);
    table[i] += inputZeroPoint * (filterZeroPoint * weightsPerOutput - weightSums[i]);
  }
}

// Returns the bias of an output channel as the accelerator adds it to sums of floats: the 32 bits
// of a float. With a quantised filter, the output stage multiplies the sum and the bias by the
// filter's scale, so the bias is divided by it here.
int32_t EncodeFloatBias(float bias, const qir::Shape& filter, size_t channel) {
  const float scale = filter.IsQuantized() ? GetEntry(filter.quant.GetScales(), channel) : 1;
  return std::bit_cast<int32_t>(bias / scale);
}

}  // namespace

ConvolutionOperands::ConvolutionOperands(const qir::ConvolutionBase& layer)
    : ConvolutionOperands(layer.GetInput(kInput)->shape, layer.GetInput(kFilter)->shape,
                          layer.GetOutput()->shape) {
  if (const qir::Constant* constant = AsConstant(layer.GetInput(kFilter))) weights = *constant;
  if (const qir::Constant* constant = GetConstantBias(layer)) bias = *constant;
  isDepthwise = layer.Is<qir::DepthwiseConv2DLayer>();
}

// Returns the factor that brings the sums of a convolution to the scale of the result, for one
// output channel. A convolution adds up products of input and filter. Which parts of the factor a
// command uses depends on whether input and output are floats.
SumsFactor GetSumsFactor(compiler::TargetId::Kind target, const ConvolutionOperands& operands,
                         uint32_t channel) {
  const qir::Shape &input = operands.input, &filter = operands.filter, &output = operands.output;

  // Floats aren't scaled.
  const float inputScale = input.IsQuantized() ? input.GetScale() : 1;
  const float filterScale = filter.IsQuantized() ? GetEntry(filter.quant.GetScales(), channel) : 1;

  // To a float output, from any input.
  if (!output.IsQuantized()) {
    const TwoStageRequantMultiplier factor(target, inputScale, filterScale, inputScale,
                                           /*scaled=*/!input.IsQuantized());
    const auto [multiplier, exponent, shift] = factor.GetEncoding();
    return {.multiplier = multiplier, .shift = shift, .exponent = exponent, .zeroPoint = 0};
  }

  // From an integer input to an integer output.
  if (input.IsQuantized()) {
    const IntRequantMultiplier factor(target, output.type, output.GetZeroPoint(),
                                      filter.IsPerChannelQuantized(), inputScale, filterScale,
                                      output.GetScale());
    const auto [multiplier, shift, zeroPoint] = factor.GetEncoding();
    return {.multiplier = multiplier, .shift = shift, .exponent = 0, .zeroPoint = zeroPoint};
  }

  // From a float input to an integer output.
  const FloatRequantMultiplier factor(output.type, output.GetZeroPoint(), inputScale, filterScale,
                                      output.GetScale());
  const auto [multiplier, exponent, zeroPoint] = factor.GetEncoding();
  return {.multiplier = multiplier, .shift = 0, .exponent = exponent, .zeroPoint = zeroPoint};
}

bool HasNonZeroBias(const qir::ConvolutionBase& layer) {
  const qir::Constant* bias = GetConstantBias(layer);
  return bias && qir::HasNonZeroData(*bias);
}

bool NeedsBiasTable(const qir::ConvolutionBase& layer) {
  return qir::IsAsymmetric(layer.GetInput(kInput)->shape.type) || HasNonZeroBias(layer);
}

// Returns what the accelerator adds to a convolution's sums, for each output channel: the bias of
// the layer, and a correction for the zero point of the input. The accelerator shifts sums right by
// `accumulatorShift` before it adds these numbers, so an integer bias is shifted, too.
std::vector<int32_t> MakeBiasTable(const ConvolutionOperands& operands, uint8_t accumulatorShift) {
  const qir::Shape& filter = operands.filter;
  // The outputs are the last axis of a depthwise filter, and the first one of any other.
  const uint32_t channels = operands.isDepthwise ? filter.Back() : filter[0] / operands.filterDepth;

  // The entries are integers or, if the input is a float, the bits of 32-bit floats.
  std::vector<int32_t> table(channels);
  const bool hasFloatSums = qir::IsFloat(operands.input.type);
  WithElements(operands.bias, [&](auto bias) {
    if (bias.empty()) return;
    for (size_t i = 0; i < table.size(); ++i) {
      const auto value = GetEntry(bias, i);
      table[i] = hasFloatSums ? EncodeFloatBias(static_cast<float>(value), filter, i)
                              : ToInteger(value) >> std::min<uint8_t>(accumulatorShift, 31);
    }
  });

  if (qir::IsAsymmetric(operands.input.type)) AddZeroPointCorrection(operands, table);
  return table;
}

// Returns the zero point of the filter for each output channel.
std::vector<uint8_t> MakeFilterZeroPoints(const ConvolutionOperands& operands, uint32_t channels) {
  std::vector<uint8_t> table(channels);
  if (qir::IsSymmetric(operands.filter.type)) return table;
  const auto zeroPoints = operands.filter.quant.GetZeroPoints();
  for (uint32_t i = 0; i < channels; ++i) table[i] = GetEntry(zeroPoints, i);
  return table;
}

// Returns the multipliers that bring the sums of each output channel to the scale of the result,
// together with the shifts of MakeShiftTable.
std::vector<int32_t> MakeMultiplierTable(compiler::TargetId::Kind target,
                                         const ConvolutionOperands& operands, uint32_t channels) {
  std::vector<int32_t> table(channels);
  for (uint32_t i = 0; i < channels; ++i) table[i] = GetSumsFactor(target, operands, i).multiplier;
  return table;
}

// Returns how far the accelerator shifts the sums of each output channel, to bring them to the
// scale of the result. Sums that were shifted by `accumulatorShift` already need less.
std::vector<uint8_t> MakeShiftTable(compiler::TargetId::Kind target,
                                    const ConvolutionOperands& operands, uint32_t channels,
                                    uint8_t accumulatorShift) {
  // A command has only one exponent, that of the first channel. The shifts of the other channels
  // make up for the difference.
  const int32_t exponent = GetSumsFactor(target, operands, 0).exponent;

  std::vector<uint8_t> table(channels);
  for (uint32_t i = 0; i < channels; ++i) {
    const SumsFactor factor = GetSumsFactor(target, operands, i);
    table[i] = factor.shift + exponent - factor.exponent - accumulatorShift;
  }
  return table;
}

}  // namespace quiren::zuna
