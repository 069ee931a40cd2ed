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

// Returns whether `factor` can be a factor at all. A model can have any scales, even 0 or infinite
// ones.
bool IsFiniteAndNotNegative(double factor) { return std::isfinite(factor) && factor >= 0; }

FloatParts GetFloatParts(double value) {
  FloatParts result;
  result.mantissa = std::frexp(value, &result.exponent);
  return result;
}

// The smallest and the largest exponent to which Saturate limits a factor, for ZUNA 2.0 and later.
constexpr int32_t kMinWideExponent = -32, kMaxWideExponent = 15;

// Returns the factor if its exponent is in the range of ZUNA 2.0 and later generations. Otherwise
// returns the smallest or the largest factor with an exponent in this range.
FloatParts Saturate(const FloatParts& factor) {
  constexpr double kSmallestMantissa = 0.5;
  const double largestMantissa = 2 - std::ldexp(1, -30);
  if (factor.exponent < kMinWideExponent) return {kSmallestMantissa, kMinWideExponent};
  if (factor.exponent > kMaxWideExponent) return {largestMantissa, kMaxWideExponent};
  return factor;
}

// Returns `factor` with its exponent limited to a range, for integer inputs and outputs. The output
// can need a smaller range, see IsShiftValid. Since ZUNA 2.0, a factor that is out of range becomes
// the smallest or the largest one, see Saturate. On older targets, the factor keeps its value, and
// its mantissa can become larger than 1.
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

  const int64_t multiplier = RoundToInt64(std::ldexp(factor.mantissa, 31));
  const int32_t shift = -factor.exponent;
  constexpr int64_t kMultiplierEnd = int64_t{1} << 31;  // the first number that int32_t can't hold
  const bool isMantissaAbove1 = multiplier > kMultiplierEnd;
  if (isMantissaAbove1) LogInfo("Multiplier is out of range, may exist accuracy issue !");

  const bool fits = multiplier < kMultiplierEnd && shift <= kMaxShift;
  if (fits) return {static_cast<int32_t>(multiplier), shift};

  // The multiplier or the shift is too large. Make both smaller: half the multiplier with a shift
  // that is smaller by 1 stands for the same factor. For integers, the shift was at most 32, so it
  // fits now. Commands for floats can hold larger ones.
  int64_t halfMultiplier = multiplier / 2;
  // Half of a multiplier from 2^32 on is still too large for int32_t, so take the largest number.
  halfMultiplier = std::min(halfMultiplier, kMultiplierEnd - 1);
  return {static_cast<int32_t>(halfMultiplier), shift - 1};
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

// Returns whether input scale * filter scale / output scale is large enough for a
// FloatRequantMultiplier. Calculates in double precision, since a tiny product of two floats would
// lose digits.
bool IsAboveSmallestFactor(float inputScale, float filterScale, float outputScale) {
  constexpr double kSmallestFactor = 0x1p-131;  // by rule of the accelerator
  return double{inputScale} * filterScale / outputScale > kSmallestFactor;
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

  constexpr double kLargestFactor = 0x1p128;  // commands can't hold larger ones
  const bool isFactorValid =
      factor <= kLargestFactor && IsAboveSmallestFactor(inputScale, filterScale, outputScale);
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

// Returns the two factors for these scales. Normally, the first factor brings the sums to
// `middleScale`, and the second one brings them from `middleScale` to the real numbers that they
// stand for. If `isFilterScaleLast`, the filter's scale is part of the second factor instead of the
// first.
static FactorPair GetFactorPair(float inputScale, float filterScale, float middleScale,
                                bool isFilterScaleLast) {
  if (isFilterScaleLast) {
    constexpr float kDivisor = 256;  // of the first factor; the second one makes up for it
    return {inputScale * (1 / kDivisor) / double{middleScale}, filterScale * kDivisor};
  }
  return {inputScale * filterScale / double{middleScale}, middleScale};
}

// A power of two, and the factor by which the accelerator multiplies after it.
struct PowerAndFactor {
  int32_t exponent;  // of the power of two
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

// Returns whether a command can hold these exponents: that of the first factor, and that of half
// the second factor.
static bool AreExponentsValid(TargetId::Kind target, int32_t first, int32_t second) {
  const bool isOld = target < TargetId::ZUNA_2_0;
  const int32_t maxFirst = isOld ? 0 : kMaxWideExponent;
  const int32_t maxSecond = isOld ? 80 : 63;
  return first >= -31 && first <= maxFirst && second >= -110 && second <= maxSecond;
}

// Computes the two factors by which the accelerator turns the sums of a convolution into floats. It
// first multiplies the sums by a power of two, 2^firstExponent_, and then by any other factor,
// which multiplier_ and shift_ describe.
TwoStageRequantMultiplier::TwoStageRequantMultiplier(TargetId::Kind target, float inputScale,
                                                     float filterScale, float middleScale,
                                                     bool isFilterScaleLast) {
  // Normally, the first factor brings the sums to `middleScale`, and the second one from there to
  // the real numbers that they stand for. If `isFilterScaleLast`, the filter's scale is part of the
  // second factor, not of the first.
  const FactorPair factors = GetFactorPair(inputScale, filterScale, middleScale, isFilterScaleLast);
  if (!IsFiniteAndNotNegative(factors.first)) return;  // isValid_ stays false

  // The first factor must be a power of two, and the second one makes up for the rest. The factors
  // 3 and 10, for example, become 2^2 and 7.5.
  const auto [firstExponent, secondFactor] = ReplaceFirstByPowerOfTwo(target, factors);
  if (!std::isfinite(secondFactor) || secondFactor <= 0) return;
  firstExponent_ = firstExponent;

  // A command holds half of the second factor instead of the factor itself: 3.75 for 7.5.
  const double halfOfSecond = double{secondFactor} / 2;
  const FloatParts parts = GetFloatParts(halfOfSecond);
  std::tie(multiplier_, shift_) = SplitToFixedPoint(parts);
  isValid_ = AreExponentsValid(target, firstExponent, parts.exponent);
}

std::array<int32_t, 3> TwoStageRequantMultiplier::GetEncoding() const {
  return {multiplier_, 27 - LowByte(shift_), -LowByte(firstExponent_)};
}

}  // namespace quiren::zuna
