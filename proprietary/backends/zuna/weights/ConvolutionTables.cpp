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

// Returns the scale, zero point or bias for output number `i` of a filter. `values` has a single
// entry for all outputs, or an entry for each channel of the result. In a transposed convolution,
// the outputs can go through all channels several times, once for each phase (see PhaseFilters.h).
template <typename T>
T GetEntry(llvm::ArrayRef<T> values, size_t i) {
  return values[i % values.size()];
}

// Adds each weight of a depthwise filter to the sum for its output channel. The output channels are
// the last axis of such a filter.
template <typename T>
void AddDepthwiseWeights(llvm::ArrayRef<T> weights, std::vector<uint32_t>& sums) {
  for (size_t i = 0; i < weights.size(); ++i) sums[i % sums.size()] += ToInteger(weights[i]);
}

// Adds each weight of a filter that isn't depthwise to the sum for its output channel. In such a
// filter, the weights of an output channel follow each other.
template <typename T>
void AddWeights(llvm::ArrayRef<T> weights, std::vector<uint32_t>& sums) {
  const size_t weightsPerOutput = weights.size() / sums.size();
  for (size_t i = 0; i < sums.size(); ++i) {
    const auto ofOutput = weights.slice(i * weightsPerOutput, weightsPerOutput);
    for (const T& weight : ofOutput) sums[i] += ToInteger(weight);
  }
}

// Returns the sum of the weights of each output, or zeros if the network computes the weights,
// since they aren't known yet then.
std::vector<uint32_t> SumWeights(const ConvolutionOperands& operands, size_t outputs) {
  std::vector<uint32_t> sums(outputs);
  const size_t numWeights = operands.filter.GetNumElements();
  WithElements(operands.weights, [&](auto data) {
    if (data.size() < numWeights) return;  // there is no data if the weights aren't known
    const auto weights = data.take_front(numWeights);
    if (operands.isDepthwise) {
      AddDepthwiseWeights(weights, sums);
    } else {
      AddWeights(weights, sums);
    }
  });
  return sums;
}

// Corrects `table`, which holds the bias of each output, for the input's zero point. The
// accelerator doesn't subtract this zero point from the input before it multiplies. So each product
// is too large by inputZeroPoint * (weight - filterZeroPoint). Subtracts all of that from the bias.
void AddZeroPointCorrection(const ConvolutionOperands& operands, std::vector<int32_t>& table) {
  const uint32_t inputZeroPoint = operands.input.GetZeroPoint();
  if (inputZeroPoint == 0 || table.empty()) return;

  // If the network computes the weights, they aren't known yet, and these sums are 0.
  const std::vector<uint32_t> weightSums = SumWeights(operands, table.size());
  const uint32_t weightsPerOutput = operands.filter.GetNumElements() / table.size();
  const auto filterZeroPoints = operands.filter.quant.GetZeroPoints();
  for (size_t i = 0; i < table.size(); ++i) {
    // The numbers are unsigned because they may wrap around, like those of the accelerator.
    const uint32_t sumOfZeroPoints = GetEntry(filterZeroPoints, i) * weightsPerOutput;
    const uint32_t sumOfDifferences = weightSums[i] - sumOfZeroPoints;
    table[i] -= inputZeroPoint * sumOfDifferences;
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

// The scales from which the factor of an output channel is computed. Floats have a scale of 1.
struct ChannelScales {
  float input, filter;
};

// Returns the two factors by which the accelerator multiplies a convolution's sums if the output is
// a float. In the result, `shift` stands for the first factor, which is a power of two.
// `multiplier` and `exponent` stand for the second one. TwoStageRequantMultiplier explains both
// factors.
static SumsFactor GetFactorToFloats(compiler::TargetId::Kind target, const ChannelScales& scales,
                                    bool isFloatInput) {
  const TwoStageRequantMultiplier factor(target, scales.input, scales.filter,
                                         /*middleScale=*/scales.input,
                                         /*isFilterScaleLast=*/isFloatInput);
  const auto [multiplier, exponent, shift] = factor.GetEncoding();
  return {.multiplier = multiplier, .shift = shift, .exponent = exponent, .zeroPoint = 0};
}

// Returns the factor that brings a convolution's sums to the scale of the output, if input and
// output are integers.
static SumsFactor GetFactorBetweenIntegers(compiler::TargetId::Kind target,
                                           const ChannelScales& scales, const qir::Shape& output,
                                           bool isPerChannel) {
  const IntRequantMultiplier factor(target, output.type, output.GetZeroPoint(), isPerChannel,
                                    scales.input, scales.filter, output.GetScale());
  const auto [multiplier, shift, zeroPoint] = factor.GetEncoding();
  return {.multiplier = multiplier, .shift = shift, .exponent = 0, .zeroPoint = zeroPoint};
}

// Returns the factor that brings a convolution's sums to the scale of the output, if the input is a
// float and the output an integer.
static SumsFactor GetFactorFromFloats(const ChannelScales& scales, const qir::Shape& output) {
  const FloatRequantMultiplier factor(output.type, output.GetZeroPoint(), scales.input,
                                      scales.filter, output.GetScale());
  const auto [multiplier, exponent, zeroPoint] = factor.GetEncoding();
  return {.multiplier = multiplier, .shift = 0, .exponent = exponent, .zeroPoint = zeroPoint};
}

// Returns the factor that brings the sums of a convolution to the scale of the result, for one
// output channel. A convolution adds up products of input and filter, so the factor is input scale
// * filter scale / output scale. Its form in a command depends on whether input and output are
// floats.
SumsFactor GetSumsFactor(compiler::TargetId::Kind target, const ConvolutionOperands& operands,
                         uint32_t channel) {
  const qir::Shape &input = operands.input, &filter = operands.filter, &output = operands.output;
  const ChannelScales scales{
      .input = input.IsQuantized() ? input.GetScale() : 1,
      .filter = filter.IsQuantized() ? GetEntry(filter.quant.GetScales(), channel) : 1};

  if (!output.IsQuantized()) {
    return GetFactorToFloats(target, scales, /*isFloatInput=*/!input.IsQuantized());
  }
  if (!input.IsQuantized()) return GetFactorFromFloats(scales, output);
  return GetFactorBetweenIntegers(target, scales, output, filter.IsPerChannelQuantized());
}

bool HasNonZeroBias(const qir::ConvolutionBase& layer) {
  const qir::Constant* bias = GetConstantBias(layer);
  return bias && qir::HasNonZeroData(*bias);
}

bool NeedsBiasTable(const qir::ConvolutionBase& layer) {
  return qir::IsAsymmetric(layer.GetInput(kInput)->shape.type) || HasNonZeroBias(layer);
}

// Returns how many entries a bias table has: one for each output of the filter. The outputs are the
// last axis of a depthwise filter, and the first one of any other. In a 3-D filter, this axis has
// `filterDepth` elements for each output.
static uint32_t CountOutputChannels(const ConvolutionOperands& operands) {
  const qir::Shape& filter = operands.filter;
  return operands.isDepthwise ? filter.Back() : filter[0] / operands.filterDepth;
}

// Returns the bias of each output channel as the 32 bits of a float, or zeros if there is no bias.
static std::vector<int32_t> MakeFloatBiases(const ConvolutionOperands& operands) {
  std::vector<int32_t> table(CountOutputChannels(operands));
  WithElements(operands.bias, [&](auto biases) {
    if (biases.empty()) return;
    for (size_t i = 0; i < table.size(); ++i) {
      table[i] = EncodeFloatBias(static_cast<float>(GetEntry(biases, i)), operands.filter, i);
    }
  });
  return table;
}

// Returns the bias of each output channel as an integer, or zeros if there is no bias. The
// accelerator shifts sums to the right by `accumulatorShift` before it adds the bias, so the bias
// is shifted, too.
static std::vector<int32_t> MakeIntegerBiases(const ConvolutionOperands& operands,
                                              uint8_t accumulatorShift) {
  std::vector<int32_t> table(CountOutputChannels(operands));
  const uint8_t shift = std::min<uint8_t>(accumulatorShift, 31);  // C++ allows no larger one
  WithElements(operands.bias, [&](auto biases) {
    if (biases.empty()) return;
    for (size_t i = 0; i < table.size(); ++i) table[i] = ToInteger(GetEntry(biases, i)) >> shift;
  });
  return table;
}

// Returns what the accelerator adds to a convolution's sums, for each output channel: the bias, and
// what makes up for the input's zero point. The entries are integers or, if the input is a float,
// the bits of 32-bit floats.
std::vector<int32_t> MakeBiasTable(const ConvolutionOperands& operands, uint8_t accumulatorShift) {
  const bool hasFloatSums = qir::IsFloat(operands.input.type);
  std::vector<int32_t> table =
      hasFloatSums ? MakeFloatBiases(operands) : MakeIntegerBiases(operands, accumulatorShift);
  // Unlike the bias, this correction is never shifted by `accumulatorShift`: only sums of 16-bit
  // inputs are shifted, and only 8-bit inputs have a zero point.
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

// The accelerator brings a convolution's sums to the scale of the result by a multiplication and a
// shift. Returns the multiplier for each output channel. MakeShiftTable returns the shifts.
std::vector<int32_t> MakeMultiplierTable(compiler::TargetId::Kind target,
                                         const ConvolutionOperands& operands, uint32_t channels) {
  std::vector<int32_t> table(channels);
  for (uint32_t i = 0; i < channels; ++i) table[i] = GetSumsFactor(target, operands, i).multiplier;
  return table;
}

// Returns by how many more bits the accelerator must shift the sums of each output channel to the
// right, after it has shifted them by `accumulatorShift`. If a channel needs 10 bits in all, for
// example, and `accumulatorShift` is 4, the entry is 6. An entry of 0xFF stands for -1, which is a
// shift to the left.
std::vector<uint8_t> MakeShiftTable(compiler::TargetId::Kind target,
                                    const ConvolutionOperands& operands, uint32_t channels,
                                    uint8_t accumulatorShift) {
  // If the input or the output is a float, the factor also has an exponent. A command has only one
  // exponent for all channels, that of channel 0.
  const int32_t commonExponent = GetSumsFactor(target, operands, /*channel=*/0).exponent;
  std::vector<uint8_t> table(channels);
  for (uint32_t i = 0; i < channels; ++i) {
    const SumsFactor factor = GetSumsFactor(target, operands, i);
    // The accelerator uses `commonExponent` instead of `factor.exponent`. If `commonExponent` is
    // larger by 2, for example, the result would be 4 times too large. So shift by 2 more bits to
    // the right.
    const int32_t surplusExponent = commonExponent - factor.exponent;
    const int32_t wholeShift = factor.shift + surplusExponent;
    table[i] = wholeShift - accumulatorShift;
  }
  return table;
}

}  // namespace quiren::zuna
