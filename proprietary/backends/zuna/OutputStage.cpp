#include "proprietary/backends/zuna/OutputStage.h"

#include <llvm/ADT/STLExtras.h>

#include <algorithm>
#include <cmath>

#include "common/Arithmetic.h"
#include "proprietary/backends/zuna/RequantMultiplier.h"
#include "qir/LayerQueries.h"

namespace quiren::zuna {

using compiler::TargetId;

bool CheckIntRequant(TargetId::Kind target, const qir::Shape& input, const qir::Shape& filter,
                     const qir::Shape& output) {
  const float outputScale = output.GetScale();
  const int32_t zeroPoint = output.GetZeroPoint();
  if (IsFloat(input.type)) {
    // A command has one exponent for all channels, so they must share one scale.
    const float filterScale = filter.IsQuantized() ? filter.GetScale() : 1;
    return !filter.IsPerChannelQuantized() &&
           FloatRequantMultiplier(output.type, zeroPoint, 1, filterScale, outputScale).IsValid();
  }
  if (!IsInteger(output.type)) {
    return FloatRequantMultiplier(output.type, zeroPoint, 1, 1, outputScale).IsValid();
  }
  return llvm::all_of(filter.quant.GetScales(), [&](float filterScale) {
    return IntRequantMultiplier(target, output.type, zeroPoint, filter.IsPerChannelQuantized(),
                                input.GetScale(), filterScale, outputScale)
        .IsValid();
  });
}

bool CheckTwoStageRequant(TargetId::Kind target, const qir::Shape& input, const qir::Shape& filter,
                          bool scaled) {
  return llvm::all_of(filter.quant.GetScales(), [&](float filterScale) {
    return TwoStageRequantMultiplier(target, input.GetScale(), filterScale, input.GetScale(),
                                     scaled)
        .IsValid();
  });
}

bool IsRequantSupported(TargetId::Kind target, const qir::Layer& layer, bool scaled) {
  const qir::Shape& input = layer.GetInput(0)->shape;
  const qir::Shape& filter = layer.GetInput(1)->shape;
  const qir::Shape& output = layer.GetOutput()->shape;
  if (!IsFloat(output.type)) return CheckIntRequant(target, input, filter, output);
  return IsFloat(input.type) || CheckTwoStageRequant(target, input, filter, scaled);
}

bool AreConvShiftsInRange(TargetId::Kind target, float inputScale,
                          llvm::ArrayRef<float> filterScales, float outputScale) {
  if (target >= TargetId::ZUNA_2_0) return true;
  return llvm::all_of(filterScales,
                      [&](float filterScale) { return inputScale * filterScale < outputScale; });
}

AccumulatorBits ComputeAccumulatorExtraBits(const qir::Shape& input, const qir::Shape& filter,
                                            const qir::Shape& output, uint32_t reserve) {
  constexpr uint32_t kUsualBits = 32, kMaxBits = 40;  // of the accumulator
  AccumulatorBits result;
  if (input.type != qir::DataType::Int16Symmetric || filter.type != qir::DataType::Int16Symmetric) {
    return result;
  }
  const auto [lowest, highest] = qir::GetRange(output);
  const double largest = std::max(-lowest, highest);
  for (float filterScale : filter.quant.GetScales()) {
    const double largestSum = largest / (input.GetScale() * filterScale);
    // A number from 2^n on has n + 1 bits, and the sign takes another one.
    uint32_t bits = SaturatingCast<uint32_t>(std::log2(largestSum) + 2);
    if (bits == kUsualBits) {
      ++bits;
    } else if (bits < kUsualBits && reserve != 0) {
      bits += reserve;
    }
    result.overflows |= bits > kMaxBits;
    const uint32_t extraBits = std::clamp(bits, kUsualBits, kMaxBits) - kUsualBits;
    result.extraBits = std::max(result.extraBits, extraBits);
  }
  return result;
}

qir::OutputStage MakeOutputStage(TargetId::Kind target) {
  using qir::Shape;
  return {.canRequantize =
              [=](const Shape& input, const Shape& filter, const Shape& result) {
                return CheckIntRequant(target, input, filter, result);
              },
          .exceedsAccumulator =
              [](const Shape& input, const Shape& filter, const Shape& result) {
                return ComputeAccumulatorExtraBits(input, filter, result).overflows;
              }};
}

}  // namespace quiren::zuna
