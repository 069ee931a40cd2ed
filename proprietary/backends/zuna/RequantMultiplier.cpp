#include "proprietary/backends/zuna/RequantMultiplier.h"

#include <algorithm>
#include <cmath>
#include <tuple>
#include <utility>

#include "common/Log.h"

namespace quiren::zuna {
namespace {

using compiler::TargetId;
using qir::DataType;

// The number mantissa * 2^exponent. The mantissa usually lies between 0.5 and 1, but functions that
// limit the exponent can change it.
struct FloatParts {
  double mantissa = 0;
  int32_t exponent = 0;

  // Brings the exponent into the range from `low` to `high`. The number stays the same.
  void MoveExponentInto(int32_t low, int32_t high) {
    const int32_t moved = std::clamp(exponent, low, high);
    mantissa = std::ldexp(mantissa, exponent - moved);
    exponent = moved;
  }
};

// Returns the factor that brings a sum of products of input and filter to the scale of the output.
double GetFactor(float inputScale, float filterScale, float outputScale) {
  return inputScale * filterScale / double{outputScale};
}

// Returns false if `factor` is negative, infinite or NaN. An output scale of 0, for example, leads
// to an infinite factor.
bool IsFiniteAndNotNegative(double factor) { return std::isfinite(factor) && factor >= 0; }

FloatParts GetFloatParts(double value) {
  FloatParts result;
  result.mantissa = std::frexp(value, &result.exponent);
  return result;
}

// The smallest and the largest exponent to which Saturate limits a factor, for ZUNA 2.0 and later.
constexpr int32_t kMinWideExponent = -32, kMaxWideExponent = 15;

// Returns the factor if its exponent is in the range of ZUNA 2.0 and later generations. Smaller
// factors, except 0, become 2^-33. Factors of 2^15 and more become nearly 2^16.
FloatParts Saturate(const FloatParts& factor) {
  constexpr double kSmallestMantissa = 0.5;
  const double largestMantissa = 2 - std::ldexp(1, -30);
  if (factor.exponent < kMinWideExponent) return {kSmallestMantissa, kMinWideExponent};
  if (factor.exponent > kMaxWideExponent) return {largestMantissa, kMaxWideExponent};
  return factor;
}

// Returns `factor` with an exponent in the range that the target supports if input and output are
// integers. For ZUNA 2.0 and later, a factor outside this range becomes the smallest or the largest
// one in it. For older targets, the factor keeps its value, since its mantissa changes as well:
// 0.75 * 2^1, for example, becomes 1.5 * 2^0.
FloatParts LimitExponent(TargetId::Kind target, FloatParts factor) {
  if (target >= TargetId::ZUNA_2_0) return Saturate(factor);
  factor.MoveExponentInto(-32, 0);
  return factor;
}

// The largest shift to the right that a command for integers can hold.
constexpr int32_t kMaxShift = 31;

// Rounds a number that isn't negative. Returns 2^62 if it is larger, since llround can't convert
// huge numbers.
int64_t RoundToInt64(double number) { return std::llround(std::min(number, 0x1p62)); }

// Returns a factor in the form that commands use: as a multiplier and a shift, which stand for
// multiplier * 2^(-31 - shift). For example, 0.375 becomes 0.75 * 2^31 with a shift of 1.
std::pair<int32_t, int32_t> SplitToFixedPoint(const FloatParts& factor) {
  if (factor.mantissa == 0) return {0, 0};

  int64_t multiplier = RoundToInt64(std::ldexp(factor.mantissa, 31));
  int32_t shift = -factor.exponent;
  constexpr int64_t kOne = int64_t{1} << 31;  // the multiplier that stands for a mantissa of 1
  if (multiplier > kOne) LogInfo("Multiplier is out of range, may exist accuracy issue !");

  // If the multiplier or the shift is too large, halve the multiplier, and shift by one bit less.
  // That gives the same factor: 6 / 2^2, for example, is 3 / 2^1. If input and output are integers,
  // the shift is at most 32 before this, and 31 afterwards. If one of them is a float, commands can
  // hold larger shifts.
  if (multiplier >= kOne || shift > kMaxShift) {
    multiplier /= 2;
    --shift;
  }
  // A multiplier that is still too large for int32_t becomes the largest possible one.
  multiplier = std::min(multiplier, kOne - 1);
  return {static_cast<int32_t>(multiplier), shift};
}

bool IsShiftValid(TargetId::Kind target, DataType output, int32_t shift) {
  const bool is8Bit = BaseType(output) == DataType::Int8 || BaseType(output) == DataType::UInt8;
  // Since ZUNA 2.0, shifts can be negative, for factors of 1 and more.
  const int32_t minShift = target < TargetId::ZUNA_2_0 ? 0 : is8Bit ? -7 : -15;
  return shift >= minShift && shift <= kMaxShift;
}

bool IsZeroPointValid(DataType output, int32_t zeroPoint) {
  if (BaseType(output) == DataType::UInt8) return zeroPoint >= 0 && zeroPoint <= 255;
  return output != DataType::Int8Asymmetric || (zeroPoint >= -128 && zeroPoint <= 127);
}

// Returns what the hardware reads of an exponent: its low byte, as a signed number.
int32_t LowByte(int32_t value) { return static_cast<int8_t>(value); }

}  // namespace

// Computes the factor by which the accelerator multiplies the integer sums of a convolution, to
// bring them to the scale of an integer output. Commands hold it as a multiplier and a shift.
IntRequantMultiplier::IntRequantMultiplier(TargetId::Kind target, DataType output,
                                           int32_t zeroPoint, bool perChannel, float inputScale,
                                           float filterScale, float outputScale) {
  zeroPoint_ = zeroPoint;
  const double factor = GetFactor(inputScale, filterScale, outputScale);
  if (!IsFiniteAndNotNegative(factor)) return;  // isValid_ stays false

  // Write the factor as mantissa * 2^exponent, with an exponent that the target supports.
  const FloatParts parts = LimitExponent(target, GetFloatParts(factor));
  // Turn that into an integer and a shift to the right: 0.75 * 2^-1, for example, becomes the
  // multiplier 0.75 * 2^31 and the shift 1.
  std::tie(multiplier_, shift_) = SplitToFixedPoint(parts);

  // Before ZUNA 2.0, factors above 2 are invalid. Since then, LimitExponent replaces factors that
  // are too large by the largest possible one.
  const bool isFactorValid = target >= TargetId::ZUNA_2_0 || factor <= 2;
  // If each channel has a factor of its own, any shift is valid.
  const bool isShiftValid = perChannel || IsShiftValid(target, output, shift_);
  isValid_ = isFactorValid && isShiftValid && IsZeroPointValid(output, zeroPoint);
}

// Computes the factor by which the accelerator brings the sums of a convolution of floats to the
// scale of an integer output: input scale * filter scale / output scale. GetEncoding returns the
// form in which commands hold it.
FloatRequantMultiplier::FloatRequantMultiplier(DataType output, int32_t zeroPoint, float inputScale,
                                               float filterScale, float outputScale) {
  zeroPoint_ = zeroPoint;
  const double factor = GetFactor(inputScale, filterScale, outputScale);
  if (!std::isfinite(factor) || factor <= 0) return;  // isValid_ stays false

  // Write the factor as mantissa * 2^exponent, with an exponent that commands can hold.
  FloatParts parts = GetFloatParts(factor);
  parts.MoveExponentInto(-127, 127);
  // Turn that into an integer and a shift to the right: 0.75 * 2^-1, for example, becomes the
  // multiplier 0.75 * 2^31 and the shift 1.
  std::tie(multiplier_, shift_) = SplitToFixedPoint(parts);

  // The factor must be above 2^-131, and at most 2^128. GetFactor multiplies the first two scales
  // as floats, which is imprecise for tiny products. So compare a more precise factor with 2^-131.
  const double preciseFactor = double{inputScale} * filterScale / outputScale;
  const bool isFactorValid = preciseFactor > 0x1p-131 && factor <= 0x1p128;
  isValid_ = isFactorValid && IsZeroPointValid(output, zeroPoint);
}

std::array<int32_t, 3> FloatRequantMultiplier::GetEncoding() const {
  // A command holds shift + 151, but at most 276. So the largest shift, 126, is stored as if it
  // were 125.
  const int32_t shift = LowByte(shift_);
  return {multiplier_, shift == 126 ? 276 : shift + 151, zeroPoint_};
}

// Two factors that turn the sums of a convolution into floats. The accelerator needs them as a
// PowerAndFactor.
struct FactorPair {
  double first;
  float second;
};

// Returns the two factors by which the sums of a convolution are multiplied to turn them into
// floats. Normally, the first factor contains the filter's scale. If `isFilterScaleLast`, the
// second factor contains it.
static FactorPair GetFactorPair(float inputScale, float filterScale, float middleScale,
                                bool isFilterScaleLast) {
  if (isFilterScaleLast) {
    constexpr float kDivisor = 256;  // of the first factor; the second one makes up for it
    return {inputScale * (1 / kDivisor) / double{middleScale}, filterScale * kDivisor};
  }
  return {inputScale * filterScale / double{middleScale}, middleScale};
}

// The two factors by which the accelerator multiplies the sums of a convolution: first by the power
// of two 2^exponent, and then by `second`.
struct PowerAndFactor {
  int32_t exponent;
  float second;
};

// Replaces the first factor by a power of two. The second factor makes up for the rest: 3 and 10,
// for example, become 4 and 7.5. On ZUNA 2.0 and later, this also limits the first factor.
static PowerAndFactor ReplaceFirstByPowerOfTwo(TargetId::Kind target, const FactorPair& factors) {
  FloatParts first = GetFloatParts(factors.first);
  if (target >= TargetId::ZUNA_2_0) first = Saturate(first);
  return {.exponent = first.exponent,
          .second = static_cast<float>(first.mantissa) * factors.second};
}

// Returns whether a command can hold the two factors of a TwoStageRequantMultiplier. `first` is the
// exponent of the first factor. Commands hold half of the second factor, and `second` is the
// exponent of this half.
static bool AreExponentsValid(TargetId::Kind target, int32_t first, int32_t second) {
  const bool isOld = target < TargetId::ZUNA_2_0;
  const int32_t maxFirst = isOld ? 0 : kMaxWideExponent;
  const int32_t maxSecond = isOld ? 80 : 63;
  return first >= -31 && first <= maxFirst && second >= -110 && second <= maxSecond;
}

// Computes the two factors by which the accelerator turns the sums of a convolution into floats. It
// multiplies each sum first by a power of two, 2^firstExponent_, and then by a second factor, which
// multiplier_ and shift_ describe.
TwoStageRequantMultiplier::TwoStageRequantMultiplier(TargetId::Kind target, float inputScale,
                                                     float filterScale, float middleScale,
                                                     bool isFilterScaleLast) {
  // Compute two factors from the scales, for example 3 and 10.
  const FactorPair factors = GetFactorPair(inputScale, filterScale, middleScale, isFilterScaleLast);
  if (!IsFiniteAndNotNegative(factors.first)) return;  // isValid_ stays false

  // Make the first factor a power of two, and change the second one to make up for that. The
  // factors 3 and 10, for example, become 2^2 and 7.5.
  const auto [firstExponent, secondFactor] = ReplaceFirstByPowerOfTwo(target, factors);
  if (!std::isfinite(secondFactor) || secondFactor <= 0) return;
  firstExponent_ = firstExponent;

  // Commands hold half of the second factor, for example 3.75 for a factor of 7.5.
  const FloatParts halfOfSecond = GetFloatParts(double{secondFactor} / 2);
  std::tie(multiplier_, shift_) = SplitToFixedPoint(halfOfSecond);
  isValid_ = AreExponentsValid(target, firstExponent, halfOfSecond.exponent);
}

std::array<int32_t, 3> TwoStageRequantMultiplier::GetEncoding() const {
  return {multiplier_, 27 - LowByte(shift_), -LowByte(firstExponent_)};
}

}  // namespace quiren::zuna
