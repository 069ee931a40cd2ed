#include "proprietary/backends/zuna/OutputStage.h"

#include <llvm/ADT/STLExtras.h>

#include <algorithm>
#include <cmath>

#include "common/Arithmetic.h"
#include "proprietary/backends/zuna/RequantMultiplier.h"
#include "qir/LayerQueries.h"

namespace quiren::zuna {

using compiler::TargetId;

// Returns whether a command can bring the sums of a convolution with a float input to the scale of
// `output`. A command has one exponent for all channels, so the filter must have a single scale.
static bool CanScaleSumsOfFloats(const qir::Shape& filter, const qir::Shape& output) {
  if (filter.IsPerChannelQuantized()) return false;
  const float filterScale = filter.IsQuantized() ? filter.GetScale() : 1;
  return FloatRequantMultiplier(output.type, output.GetZeroPoint(), /*inputScale=*/1, filterScale,
                                output.GetScale())
      .IsValid();
}

// Returns whether a command can hold the scale of a float output.
static bool CanScaleToFloats(const qir::Shape& output) {
  return FloatRequantMultiplier(output.type, output.GetZeroPoint(), /*inputScale=*/1,
                                /*filterScale=*/1, output.GetScale())
      .IsValid();
}

// Returns whether a command can hold the factors that bring integer sums of a convolution to the
// scale of an integer output: input scale * filter scale / output scale.
static bool CheckIntRequant(TargetId::Kind target, const qir::Shape& input,
                            const qir::Shape& filter, const qir::Shape& output) {
  // The filter has one scale, or one for each channel.
  return llvm::all_of(filter.quant.GetScales(), [&](float filterScale) {
    return IntRequantMultiplier(target, output.type, output.GetZeroPoint(),
                                filter.IsPerChannelQuantized(), input.GetScale(), filterScale,
                                output.GetScale())
        .IsValid();
  });
}

// Returns whether a command can hold the factors that bring the sums of a convolution to the scale
// of its output.
bool CanScaleSums(TargetId::Kind target, const qir::Shape& input, const qir::Shape& filter,
                  const qir::Shape& output) {
  if (IsFloat(input.type)) return CanScaleSumsOfFloats(filter, output);
  if (IsInteger(output.type)) return CheckIntRequant(target, input, filter, output);
  // For an integer input and a float output, this only checks the scale of the output.
  // CheckTwoStageRequant checks the scales of input and filter.
  return CanScaleToFloats(output);
}

bool CheckTwoStageRequant(TargetId::Kind target, const qir::Shape& input, const qir::Shape& filter,
                          bool isFilterScaleLast) {
  return llvm::all_of(filter.quant.GetScales(), [&](float filterScale) {
    return TwoStageRequantMultiplier(target, input.GetScale(), filterScale, input.GetScale(),
                                     isFilterScaleLast)
        .IsValid();
  });
}

bool IsRequantSupported(TargetId::Kind target, const qir::Layer& layer, bool isFilterScaleLast) {
  const qir::Shape& input = layer.GetInput(0)->shape;
  const qir::Shape& filter = layer.GetInput(1)->shape;
  const qir::Shape& output = layer.GetOutput()->shape;
  if (!IsFloat(output.type)) return CanScaleSums(target, input, filter, output);
  return IsFloat(input.type) || CheckTwoStageRequant(target, input, filter, isFilterScaleLast);
}

bool AreConvShiftsInRange(TargetId::Kind target, float inputScale,
                          llvm::ArrayRef<float> filterScales, float outputScale) {
  if (target >= TargetId::ZUNA_2_0) return true;
  return llvm::all_of(filterScales,
                      [&](float filterScale) { return inputScale * filterScale < outputScale; });
}

namespace {

constexpr uint32_t kUsualAccumulatorBits = 32, kMaxAccumulatorBits = 40;

// Returns how many bits an accumulator should have for sums up to `largestSum`. This is the number
// of bits that the sums need, with two exceptions:
//   - If the number is less than 32, `reserve` is added.
//   - If the number is then exactly 32, it becomes 33.
// With a `reserve` of 1, for example, 30 becomes 31, and 31 becomes 33.
uint32_t CountAccumulatorBits(double largestSum, uint32_t reserve) {
  // For example, the sum 1000 needs 10 bits and one for the sign. log2(1000) is 9.97, and
  // 9.97 + 2 is rounded down to 11.
  uint32_t bits = SaturatingCast<uint32_t>(std::log2(largestSum) + 2);
  if (bits < kUsualAccumulatorBits) bits += reserve;
  return bits == kUsualAccumulatorBits ? bits + 1 : bits;
}

}  // namespace

// Returns how many bits beyond its usual 32 the accumulator should have, so that the sums of a
// convolution don't overflow. Only convolutions of 16-bit integers get extra bits. With a `reserve`
// of 0, they get them if their sums need at least 32 bits, and with a `reserve` of 1, if their sums
// need at least 31. `reserve` is 1 for commands of ZUNA 3.0 if the user asks for a large
// accumulator, and otherwise 0.
AccumulatorBits ComputeAccumulatorExtraBits(const qir::Shape& input, const qir::Shape& filter,
                                            const qir::Shape& output, uint32_t reserve) {
  constexpr auto k16Bit = qir::DataType::Int16Symmetric;
  if (input.type != k16Bit || filter.type != k16Bit) return {};

  // The largest absolute value that the output can represent, as a real number.
  const auto [lowestResult, highestResult] = qir::GetRange(output);
  const double largestResult = std::max(-lowestResult, highestResult);

  uint32_t bits = kUsualAccumulatorBits;
  for (float filterScale : filter.quant.GetScales()) {  // one scale, or one for each channel
    // The accelerator adds up integers, and each sum stands for the real number sum * sumScale. If
    // `sumScale` is 0.5, for example, the sum for a result of 100 is 200.
    const float sumScale = input.GetScale() * filterScale;
    const double largestSum = largestResult / sumScale;
    bits = std::max(bits, CountAccumulatorBits(largestSum, reserve));
  }

  const uint32_t availableBits = std::min(bits, kMaxAccumulatorBits);
  return {.overflows = bits > kMaxAccumulatorBits,
          .extraBits = availableBits - kUsualAccumulatorBits};
}

// Returns two functions for the pass that merges a conversion into the convolution before it.
// `canRequantize` calls CanScaleSums, to find out whether a command can hold the factors of the
// merged convolution. `exceedsAccumulator` tells whether its sums can overflow the accumulator.
qir::OutputStage MakeOutputStage(TargetId::Kind target) {
  using qir::Shape;
  return {.canRequantize =
              [=](const Shape& input, const Shape& filter, const Shape& result) {
                return CanScaleSums(target, input, filter, result);
              },
          .exceedsAccumulator =
              [](const Shape& input, const Shape& filter, const Shape& result) {
                return ComputeAccumulatorExtraBits(input, filter, result).overflows;
              }};
}

}  // namespace quiren::zuna
