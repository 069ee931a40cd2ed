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

// Returns the value for output `i` of the filter. There is one value for all outputs, or one for
// each output of a slice.
template <typename T>
T GetEntry(llvm::ArrayRef<T> values, size_t i) {
  return values[i % values.size()];
}

// Adds to each output what subtracting the input's zero point would have changed:
//   input zero point * (filter zero point * number of weights - sum of weights)
// The arithmetic has 32 bits and may wrap around, like that of the accelerator. If the network
// computes the weights, their sum isn't known here: the accelerator then subtracts it by itself.
void AddZeroPointCorrection(const ConvolutionOperands& operands, std::vector<int32_t>& table) {
  const uint32_t inputZeroPoint = operands.input.GetZeroPoint();
  if (inputZeroPoint == 0 || table.empty()) return;

  const size_t weightsPerOutput = operands.filter.GetNumElements() / table.size();
  std::vector<uint32_t> sums(table.size());
  WithElements(operands.weights, [&](auto weights) {
    if (weights.size() < weightsPerOutput * table.size()) return;
    if (operands.isDepthwise) {
      // The outputs are the innermost axis of a depthwise filter, and the outermost one of any
      // other.
      for (size_t tap = 0; tap < weightsPerOutput; ++tap) {
        const auto row = weights.slice(tap * table.size(), table.size());
        for (size_t i = 0; i < table.size(); ++i) sums[i] += ToInteger(row[i]);
      }
    } else {
      for (size_t i = 0; i < table.size(); ++i) {
        const auto ofOutput = weights.slice(i * weightsPerOutput, weightsPerOutput);
        for (const auto& weight : ofOutput) sums[i] += ToInteger(weight);
      }
    }
  });

  const auto zeroPoints = operands.filter.quant.GetZeroPoints();
  for (size_t i = 0; i < table.size(); ++i) {
    const uint32_t filterZeroPoint = GetEntry(zeroPoints, i);
    table[i] +=
        inputZeroPoint * (filterZeroPoint * static_cast<uint32_t>(weightsPerOutput) - sums[i]);
  }
}

}  // namespace

ConvolutionOperands::ConvolutionOperands(const qir::ConvolutionBase& layer)
    : ConvolutionOperands(layer.GetInput(kInput)->shape, layer.GetInput(kFilter)->shape,
                          layer.GetOutput()->shape) {
  if (const qir::Constant* constant = AsConstant(layer.GetInput(kFilter))) weights = *constant;
  if (const qir::Constant* constant = GetConstantBias(layer)) bias = *constant;
  isDepthwise = layer.Is<qir::DepthwiseConv2DLayer>();
}

SumsFactor GetSumsFactor(compiler::TargetId::Kind target, const ConvolutionOperands& operands,
                         uint32_t channel) {
  const qir::Shape &input = operands.input, &filter = operands.filter, &output = operands.output;
  const float inputScale = input.IsQuantized() ? input.GetScale() : 1;
  const float filterScale = filter.IsQuantized() ? GetEntry(filter.quant.GetScales(), channel) : 1;
  if (!output.IsQuantized()) {
    const TwoStageRequantMultiplier factor(target, inputScale, filterScale, inputScale,
                                           /*scaled=*/!input.IsQuantized());
    const auto [multiplier, exponent, shift] = factor.GetEncoding();
    return {multiplier, shift, exponent, 0};
  }
  if (input.IsQuantized()) {
    const IntRequantMultiplier factor(target, output.type, output.GetZeroPoint(),
                                      filter.IsPerChannelQuantized(), inputScale, filterScale,
                                      output.GetScale());
    const auto [multiplier, shift, zeroPoint] = factor.GetEncoding();
    return {multiplier, shift, 0, zeroPoint};
  }
  const FloatRequantMultiplier factor(output.type, output.GetZeroPoint(), inputScale, filterScale,
                                      output.GetScale());
  const auto [multiplier, exponent, zeroPoint] = factor.GetEncoding();
  return {multiplier, 0, exponent, zeroPoint};
}

bool HasNonZeroBias(const qir::ConvolutionBase& layer) {
  const qir::Constant* bias = GetConstantBias(layer);
  return bias && qir::HasNonZeroData(*bias);
}

bool NeedsBiasTable(const qir::ConvolutionBase& layer) {
  return qir::IsAsymmetric(layer.GetInput(kInput)->shape.type) || HasNonZeroBias(layer);
}

std::vector<int32_t> MakeBiasTable(const ConvolutionOperands& operands, uint8_t accumulatorShift) {
  const qir::Shape& filter = operands.filter;
  std::vector<int32_t> table(operands.isDepthwise ? filter.Back()
                                                  : filter[0] / operands.filterDepth);
  WithElements(operands.bias, [&](auto bias) {
    if (bias.empty()) return;
    const auto scales = filter.quant.GetScales();
    for (size_t i = 0; i < table.size(); ++i) {
      const auto value = GetEntry(bias, i);
      if (qir::IsFloat(operands.input.type)) {
        // With a quantised filter, the output stage multiplies the sum and the bias by the filter's
        // scale. The bias is divided by it here.
        const float scale = filter.IsQuantized() ? GetEntry(scales, i) : 1;
        table[i] = std::bit_cast<int32_t>(static_cast<float>(value) / scale);
      } else {
        table[i] = ToInteger(value) >> std::min<uint8_t>(accumulatorShift, 31);
      }
    }
  });
  if (qir::IsAsymmetric(operands.input.type)) AddZeroPointCorrection(operands, table);
  return table;
}

std::vector<uint8_t> MakeFilterZeroPoints(const ConvolutionOperands& operands, uint32_t channels) {
  std::vector<uint8_t> table(channels);
  if (qir::IsSymmetric(operands.filter.type)) return table;
  const auto zeroPoints = operands.filter.quant.GetZeroPoints();
  for (uint32_t i = 0; i < channels; ++i) table[i] = GetEntry(zeroPoints, i);
  return table;
}

std::vector<int32_t> MakeMultiplierTable(compiler::TargetId::Kind target,
                                         const ConvolutionOperands& operands, uint32_t channels) {
  std::vector<int32_t> table(channels);
  for (uint32_t i = 0; i < channels; ++i) table[i] = GetSumsFactor(target, operands, i).multiplier;
  return table;
}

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
