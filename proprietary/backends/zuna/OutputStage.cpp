#include "proprietary/backends/zuna/OutputStage.h"

#include <llvm/ADT/STLExtras.h>

#include <algorithm>
#include <cmath>

#include "common/Arithmetic.h"
#include "proprietary/backends/zuna/RequantMultiplier.h"
#include "qir/LayerQueries.h"

namespace quiren::zuna {

using compiler::TargetId;

// Returns whether the accelerator can bring the sums of a convolution to the scale of its output.
// A convolution adds up products of input and filter. The accelerator's output stage multiplies
// each sum by a factor, which must fit a command. The multiplier classes below compute this factor
// from their last three arguments, as a * b / c, and IsValid tells whether it fits.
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

  // For an output that isn't an integer, the factor only depends on the output's own scale.
  if (!IsInteger(output.type)) {
    return FloatRequantMultiplier(output.type, zeroPoint, 1, 1, outputScale).IsValid();
  }

  // From integers to integers. The filter has one scale, or one for each channel.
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

namespace {

constexpr uint32_t kUsualAccumulatorBits = 32, kMaxAccumulatorBits = 40;

// Returns how many bits an accumulator should have for sums up to `largestSum`. That includes some
// to spare: `reserve` bits if the sums need fewer than 32, and one bit if they need exactly 32.
uint32_t CountBitsOfSums(double largestSum, uint32_t reserve) {
  // A number from 2^n on has n + 1 bits, and the sign takes another one.
  const uint32_t bits = SaturatingCast<uint32_t>(std::log2(largestSum) + 2);
  if (bits < kUsualAccumulatorBits) return bits + reserve;
  if (bits == kUsualAccumulatorBits) return bits + 1;
  return bits;
}

}  // namespace

// Returns by how many bits the accumulator of a convolution should exceed its usual 32, so that the
// sums of products don't overflow in it. A command can ask for up to 8 more bits. If these are too
// few, `overflows` is true. Only looks at convolutions of 16-bit integers, and returns no extra
// bits for others. `reserve` is the number of bits to spare for sums that need fewer than 32.
AccumulatorBits ComputeAccumulatorExtraBits(const qir::Shape& input, const qir::Shape& filter,
                                            const qir::Shape& output, uint32_t reserve) {
  AccumulatorBits result;
  if (input.type != qir::DataType::Int16Symmetric || filter.type != qir::DataType::Int16Symmetric) {
    return result;
  }

  // The filter has one scale, or one for each channel. The channel that needs most bits decides.
  const auto [lowest, highest] = qir::GetRange(output);
  const double largestOutput = std::max(-lowest, highest);
  for (float filterScale : filter.quant.GetScales()) {
    // The sum that gives the largest output. Sums have the scale of the products, which is that of
    // the input times that of the filter.
    const double largestSum = largestOutput / (input.GetScale() * filterScale);
    const uint32_t bits = CountBitsOfSums(largestSum, reserve);
    if (bits > kMaxAccumulatorBits) result.overflows = true;
    if (bits > kUsualAccumulatorBits) {
      const uint32_t extraBits = std::min(bits, kMaxAccumulatorBits) - kUsualAccumulatorBits;
      result.extraBits = std::max(result.extraBits, extraBits);
    }
  }
  return result;
}

// Returns two functions for the pass that merges conversions into convolutions. They tell whether
// the accelerator can write the converted type, and whether the sums can overflow its accumulator.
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
