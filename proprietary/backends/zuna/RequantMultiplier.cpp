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
struct Fraction {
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

Fraction Split(double value) {
  Fraction result;
  result.mantissa = std::frexp(value, &result.exponent);
  return result;
}

// The smallest and the largest exponent to which Saturate limits a factor, for ZUNA 2.0 and later.
constexpr int32_t kMinWideExponent = -32, kMaxWideExponent = 15;

// Returns the factor, or the nearest one that ZUNA 2.0 and later generations can hold.
Fraction Saturate(const Fraction& factor) {
  constexpr double kSmallestMantissa = 0.5;
  const double largestMantissa = 2 - std::ldexp(1, -30);
  if (factor.exponent < kMinWideExponent) return {kSmallestMantissa, kMinWideExponent};
  if (factor.exponent > kMaxWideExponent) return {largestMantissa, kMaxWideExponent};
  return factor;
}

// Returns `factor` with an exponent that the target can hold, for integer inputs and outputs. Since
// ZUNA 2.0, a factor that is out of range becomes the nearest one in range. On older targets, the
// factor keeps its value, and if it is above 2, its mantissa is too large for a command.
Fraction LimitExponent(TargetId::Kind target, Fraction factor) {
  if (target >= TargetId::ZUNA_2_0) return Saturate(factor);
  factor.MoveExponentInto(-32, 0);
  return factor;
}

// Returns whether a factor for integers is small enough for the target. Since ZUNA 2.0, all are,
// because LimitExponent replaces larger ones by the largest possible one.
bool IsSmallEnough(TargetId::Kind target, double factor) {
  return target >= TargetId::ZUNA_2_0 || factor <= 2;
}

// The largest shift to the right that a command for integers can hold.
constexpr int32_t kMaxShift = 31;

// Rounds a number that isn't negative. Returns 2^62 if it is larger, since llround can't convert
// huge numbers.
int64_t RoundToInt64(double number) { return std::llround(std::min(number, 0x1p62)); }

// Returns the multiplier and the shift by which a command expresses the factor: it stands for
// multiplier * 2^(-31 - shift). With a mantissa of 2 or more, the multiplier is the largest one
// that int32_t can hold. Callers reject factors with a mantissa above 2.
std::pair<int32_t, int32_t> SplitToFixedPoint(const Fraction& factor) {
  if (factor.mantissa == 0) return {0, 0};

  const int64_t multiplier = RoundToInt64(std::ldexp(factor.mantissa, 31));
  const int32_t shift = -factor.exponent;
  constexpr int64_t kMultiplierEnd = int64_t{1} << 31;  // the first one that int32_t can't hold
  if (multiplier > kMultiplierEnd) {
    LogInfo("Multiplier is out of range, may exist accuracy issue !");
  }

  // With half the multiplier, the shift can be smaller by 1. That can bring either of them into its
  // range.
  const bool isTooLarge = multiplier >= kMultiplierEnd || shift > kMaxShift;
  if (isTooLarge) {
    const int64_t half = std::min(multiplier / 2, kMultiplierEnd - 1);
    return {static_cast<int32_t>(half), shift - 1};
  }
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

// Computes the factor by which the accelerator brings the integer sums of a convolution to the
// scale of an integer output.
IntRequantMultiplier::IntRequantMultiplier(TargetId::Kind target, DataType output,
                                           int32_t zeroPoint, bool perChannel, float inputScale,
                                           float filterScale, float outputScale) {
  zeroPoint_ = zeroPoint;
  const double factor = GetFactor(inputScale, filterScale, outputScale);
  if (!IsFiniteAndNotNegative(factor)) return;  // isValid_ stays false

  const Fraction fraction = LimitExponent(target, Split(factor));
  std::tie(multiplier_, shift_) = SplitToFixedPoint(fraction);

  // If each channel has a factor of its own, the shifts are in a table, which can hold all of them.
  const bool isShiftValid = perChannel || IsShiftValid(target, output, shift_);
  isValid_ = IsSmallEnough(target, factor) && isShiftValid && IsZeroPointValid(output, zeroPoint);
}

// Computes the factor by which the accelerator brings results to the scale of the output, if input
// or output aren't integers.
FloatRequantMultiplier::FloatRequantMultiplier(DataType output, int32_t zeroPoint, float inputScale,
                                               float filterScale, float outputScale) {
  zeroPoint_ = zeroPoint;
  const double factor = GetFactor(inputScale, filterScale, outputScale);
  if (!IsFiniteAndNotNegative(factor) || factor == 0) return;  // isValid_ stays false

  constexpr int32_t kMaxExponent = 127;  // of a factor in a command
  Fraction fraction = Split(factor);
  fraction.MoveExponentInto(-kMaxExponent, kMaxExponent);
  std::tie(multiplier_, shift_) = SplitToFixedPoint(fraction);

  // GetFactor multiplies the scales in single precision, which has few digits for tiny products. So
  // the lower limit is compared with a more precise factor.
  constexpr double kMinFactor = 0x1p-131, kMaxFactor = 0x1p128;
  const double preciseFactor = double{inputScale} * filterScale / outputScale;
  const bool isInRange = preciseFactor > kMinFactor && factor <= kMaxFactor;
  isValid_ = isInRange && IsZeroPointValid(output, zeroPoint);
}

std::array<int32_t, 3> FloatRequantMultiplier::GetEncoding() const {
  // A command holds shift + 151, but at most 276. So the largest shift, 126, is stored as if it
  // were 125.
  const int32_t shift = LowByte(shift_);
  return {multiplier_, shift == 126 ? 276 : shift + 151, zeroPoint_};
}

// Two factors by which the accelerator multiplies the sums of a convolution, one after the other.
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

// Returns whether a command can hold the exponents of both factors.
static bool AreExponentsValid(TargetId::Kind target, int32_t first, int32_t second) {
  const bool isOld = target < TargetId::ZUNA_2_0;
  const int32_t maxFirst = isOld ? 0 : kMaxWideExponent;
  const int32_t maxSecond = isOld ? 80 : 63;
  return first >= -31 && first <= maxFirst && second >= -110 && second <= maxSecond;
}

// Computes the two factors by which the accelerator multiplies the sums of a convolution for a
// float output, one after the other. The first one can only be a power of two, so its mantissa
// becomes part of the second one.
TwoStageRequantMultiplier::TwoStageRequantMultiplier(TargetId::Kind target, float inputScale,
                                                     float filterScale, float middleScale,
                                                     bool isFilterScaleLast) {
  const FactorPair factors = GetFactorPair(inputScale, filterScale, middleScale, isFilterScaleLast);
  if (!IsFiniteAndNotNegative(factors.first)) return;  // isValid_ stays false

  Fraction first = Split(factors.first);
  // Since ZUNA 2.0, the largest possible factor replaces larger ones. Before, these aren't valid.
  if (target >= TargetId::ZUNA_2_0) first = Saturate(first);

  const float secondFactor = static_cast<float>(first.mantissa) * factors.second;
  if (!IsFiniteAndNotNegative(secondFactor) || secondFactor == 0) return;
  Fraction second = Split(secondFactor);
  second.exponent -= 1;  // a command counts it for mantissas from 1 to 2, not from 0.5 to 1
  std::tie(multiplier_, shift_) = SplitToFixedPoint(second);
  firstExponent_ = first.exponent;
  isValid_ = AreExponentsValid(target, first.exponent, second.exponent);
}

std::array<int32_t, 3> TwoStageRequantMultiplier::GetEncoding() const {
  return {multiplier_, 27 - LowByte(shift_), -LowByte(firstExponent_)};
}

}  // namespace quiren::zuna
