#include "proprietary/backends/zuna/weights/ConvolutionTables.h"

#include <algorithm>
#include <bit>

#include "proprietary/backends/zuna/RequantMultiplier.h"
#include "proprietary/backends/zuna/weights/ConstantElements.h"
#include "qir/LayerQueries.h"

namespace quiren::zuna {
namespace {

const qir::Constant* GetConstantBias(const qir::ConvolutionBase& layer) {
  return layer.GetNumInputs() > 2 ? AsConstant(layer.GetInput(2)) : nullptr;
}

// One for all outputs, or one for each; slices repeat them.
template <typename T>
T GetEntry(llvm::ArrayRef<T> values, size_t i) {
  return values[i % values.size()];
}

// zero point * (filter's zero point * taps - sum of weights), in 32 bits that wrap. Of weights that
// the network computes, the accelerator takes off the sum by itself.
void AddZeroPointCorrection(const ConvolutionOperands& operands, std::vector<int32_t>& table) {
  const uint32_t inputZeroPoint = operands.input.GetZeroPoint();
  if (inputZeroPoint == 0 || table.empty()) return;
  const size_t taps = operands.filter.GetNumElements() / table.size();
  std::vector<uint32_t> sums(table.size());
  WithElements(operands.weights, [&](auto weights) {
    if (weights.size() < taps * table.size()) return;
    if (operands.isDepthwise) {
      for (size_t tap = 0; tap < taps; ++tap) {
        const auto row = weights.slice(tap * table.size(), table.size());
        for (size_t i = 0; i < table.size(); ++i) sums[i] += ToInteger(row[i]);
      }
    } else {
      for (size_t i = 0; i < table.size(); ++i) {
        for (const auto& weight : weights.slice(i * taps, taps)) sums[i] += ToInteger(weight);
      }
    }
  });
  const auto zeroPoints = operands.filter.quant.GetZeroPoints();
  for (size_t i = 0; i < table.size(); ++i) {
    const uint32_t zero = GetEntry(zeroPoints, i);
    table[i] += inputZeroPoint * (zero * static_cast<uint32_t>(taps) - sums[i]);
  }
}

}  // namespace

ConvolutionOperands::ConvolutionOperands(const qir::ConvolutionBase& layer)
    : ConvolutionOperands(layer.GetInput(0)->shape, layer.GetInput(1)->shape,
                          layer.GetOutput()->shape) {
  if (const qir::Constant* constant = AsConstant(layer.GetInput(1))) weights = *constant;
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
  return qir::IsAsymmetric(layer.GetInput(0)->shape.type) || HasNonZeroBias(layer);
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
        // Sums with a quantised filter get its scale when all is added.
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
  // A command has one exponent, that of the first channel: the others' shifts make up for it.
  const int32_t exponent = GetSumsFactor(target, operands, 0).exponent;
  std::vector<uint8_t> table(channels);
  for (uint32_t i = 0; i < channels; ++i) {
    const SumsFactor factor = GetSumsFactor(target, operands, i);
    table[i] = factor.shift + exponent - factor.exponent - accumulatorShift;
  }
  return table;
}

}  // namespace quiren::zuna
