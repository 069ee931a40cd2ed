#include "proprietary/backends/zuna/weights/ConvolutionTables.h"

#include <algorithm>
#include <bit>

#include "proprietary/backends/zuna/RequantMultiplier.h"
#include "proprietary/backends/zuna/weights/ConstantElements.h"
#include "qir/LayerQueries.h"

namespace quiren::zuna::V1_X {
namespace {

const qir::Constant* GetConstantBias(const qir::ConvolutionBase& layer) {
  return layer.GetNumInputs() > 2 ? AsConstant(layer.GetInput(2)) : nullptr;
}

int32_t GetEntry(llvm::ArrayRef<int32_t> values, size_t i) {
  return values[std::min(i, values.size() - 1)];
}

// zero point * (filter's zero point * taps - sum of weights), in 32 bits that wrap.
void AddZeroPointCorrection(const qir::ConvolutionBase& layer, std::vector<int32_t>& table) {
  const qir::Constant* filter = AsConstant(layer.GetInput(1));
  const uint32_t inputZeroPoint = layer.GetInput(0)->shape.GetZeroPoint();
  if (!filter || inputZeroPoint == 0) return;
  const bool isDepthwise = layer.Is<qir::DepthwiseConv2DLayer>();
  const auto zeroPoints = filter->shape.quant.GetZeroPoints();
  WithElements(*filter, [&](auto weights) {
    const size_t taps = weights.size() / table.size();
    std::vector<uint32_t> sums(table.size());
    if (isDepthwise) {
      for (size_t tap = 0; tap < taps; ++tap) {
        const auto row = weights.slice(tap * table.size(), table.size());
        for (size_t i = 0; i < table.size(); ++i) sums[i] += ToInteger(row[i]);
      }
    } else {
      for (size_t i = 0; i < table.size(); ++i) {
        for (const auto& weight : weights.slice(i * taps, taps)) sums[i] += ToInteger(weight);
      }
    }
    for (size_t i = 0; i < table.size(); ++i) {
      const uint32_t zero = GetEntry(zeroPoints, i);
      table[i] += inputZeroPoint * (zero * static_cast<uint32_t>(taps) - sums[i]);
    }
  });
}

}  // namespace

SumsFactor GetSumsFactor(compiler::TargetId::Kind target, const qir::ConvolutionBase& layer,
                         uint32_t channel) {
  const qir::Shape &input = layer.GetInput(0)->shape, &filter = layer.GetInput(1)->shape,
                   &output = layer.GetOutput()->shape;
  const auto scales = filter.quant.GetScales();
  const float inputScale = input.IsQuantized() ? input.GetScale() : 1;
  const float filterScale =
      filter.IsQuantized() ? scales[std::min<size_t>(channel, scales.size() - 1)] : 1;
  if (!output.IsQuantized()) {
    const TwoStageRequantMultiplier factor(target, inputScale, filterScale, inputScale,
                                           /*scaled=*/false);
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

std::vector<int32_t> MakeBiasTable(const qir::ConvolutionBase& layer, uint8_t accumulatorShift) {
  const qir::Shape& filter = layer.GetInput(1)->shape;
  const bool isDepthwise = layer.Is<qir::DepthwiseConv2DLayer>();
  std::vector<int32_t> table(isDepthwise ? filter.Back() : filter[0]);
  const bool readsFloats = qir::IsFloat(layer.GetInput(0)->shape.type);
  if (HasNonZeroBias(layer)) {
    WithElements(*GetConstantBias(layer), [&](auto values) {
      for (size_t i = 0; i < std::min<size_t>(values.size(), table.size()); ++i) {
        table[i] = readsFloats ? std::bit_cast<int32_t>(static_cast<float>(values[i]))
                               : ToInteger(values[i]) >> accumulatorShift;
      }
    });
  }
  if (qir::IsAsymmetric(layer.GetInput(0)->shape.type)) AddZeroPointCorrection(layer, table);
  return table;
}

std::vector<uint8_t> MakeFilterZeroPoints(const qir::ConvolutionBase& layer, uint32_t channels) {
  const qir::Shape& filter = layer.GetInput(1)->shape;
  std::vector<uint8_t> table(channels);
  if (qir::IsSymmetric(filter.type)) return table;
  for (uint32_t i = 0; i < channels; ++i) table[i] = GetEntry(filter.quant.GetZeroPoints(), i);
  return table;
}

std::vector<int32_t> MakeMultiplierTable(compiler::TargetId::Kind target,
                                         const qir::ConvolutionBase& layer, uint32_t channels) {
  std::vector<int32_t> table(channels);
  for (uint32_t i = 0; i < channels; ++i) table[i] = GetSumsFactor(target, layer, i).multiplier;
  return table;
}

std::vector<uint8_t> MakeShiftTable(compiler::TargetId::Kind target,
                                    const qir::ConvolutionBase& layer, uint32_t channels,
                                    uint8_t accumulatorShift) {
  // A command has one exponent, that of the first channel: the others' shifts make up for it.
  const int32_t exponent = GetSumsFactor(target, layer, 0).exponent;
  std::vector<uint8_t> table(channels);
  for (uint32_t i = 0; i < channels; ++i) {
    const SumsFactor factor = GetSumsFactor(target, layer, i);
    table[i] = factor.shift + exponent - factor.exponent - accumulatorShift;
  }
  return table;
}

}  // namespace quiren::zuna::V1_X
