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

// The number mantissa * 2^exponent. The mantissa lies between 0.5 and 1, unless MoveExponentInto or
// Saturate has changed it.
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

// Returns whether `value` can be a factor at all. A model can have any scales, even 0 or infinite
// ones.
bool IsFactor(double value) { return std::isfinite(value) && value >= 0; }

Fraction Split(double value) {
  Fraction result;
  result.mantissa = std::frexp(value, &result.exponent);
  return result;
}

// Since ZUNA 2.0, shifts can be negative, for factors of 1 and more.
bool HasWideShifts(TargetId::Kind target) { return target >= TargetId::ZUNA_2_0; }

// Replaces a factor that hardware with wide shifts can't hold by the nearest one that it can.
void Saturate(Fraction& factor) {
  if (factor.exponent < -32) factor = {0.5, -32};
  if (factor.exponent > 15) factor = {2 - std::ldexp(1, -30), 15};
}

// Returns the factor as multiplier * 2^(-31 - shift), the form that a command holds.
std::pair<int32_t, int32_t> SplitToFixedPoint(const Fraction& factor) {
  constexpr int64_t kOne = int64_t{1} << 31;  // a mantissa of 1, which has no room in 32 bits
  constexpr int32_t kMaxShift = 31;
  if (factor.mantissa == 0) return {0, 0};

  // The mantissa with 31 binary places. The limit only keeps it within 64 bits.
  const int64_t multiplier = std::llround(std::min(std::ldexp(factor.mantissa, 31), 0x1p62));
  if (multiplier > kOne) LogInfo("Multiplier is out of range, may exist accuracy issue !");
  const int32_t shift = -factor.exponent;
  if (multiplier < kOne && shift <= kMaxShift) return {static_cast<int32_t>(multiplier), shift};

  // The multiplier or the shift is too large for a command. Half the multiplier with a shift that
  // is smaller by one is the same factor.
  return {static_cast<int32_t>(multiplier / 2), shift - 1};
}

bool IsShiftValid(TargetId::Kind target, DataType output, int32_t shift) {
  const bool is8Bit = BaseType(output) == DataType::Int8 || BaseType(output) == DataType::UInt8;
  const int32_t minShift = !HasWideShifts(target) ? 0 : is8Bit ? -7 : -15;
  return shift >= minShift && shift <= 31;
}

bool IsZeroPointValid(DataType output, int32_t zeroPoint) {
  if (BaseType(output) == DataType::UInt8) return zeroPoint >= 0 && zeroPoint <= 255;
  return output != DataType::Int8Asymmetric || (zeroPoint >= -128 && zeroPoint <= 127);
}

// Returns what the hardware reads of an exponent: its low byte, as a signed number.
int32_t LowByte(int32_t value) { return static_cast<int8_t>(value); }

}  // namespace

// Computes the multiplier and the shift for the factor a * b / c, by which the accelerator brings
// integer results to the scale of an integer output. Also decides whether it can hold them.
IntRequantMultiplier::IntRequantMultiplier(TargetId::Kind target, DataType output,
                                           int32_t zeroPoint, bool perChannel, float a, float b,
                                           float c) {
  zeroPoint_ = zeroPoint;
  const double value = a * b / double{c};
  if (!IsFactor(value)) return;  // isValid_ stays false

  // Write the factor as mantissa * 2^exponent, with an exponent in the range of the target.
  Fraction factor = Split(value);
  if (HasWideShifts(target)) {
    Saturate(factor);
  } else {
    factor.MoveExponentInto(-32, 0);  // the mantissa of a factor that is too large gets above 2
  }
  std::tie(multiplier_, shift_) = SplitToFixedPoint(factor);

  // If each channel has a factor of its own, any shift is valid.
  isValid_ = factor.mantissa <= 2 && (perChannel || IsShiftValid(target, output, shift_)) &&
             IsZeroPointValid(output, zeroPoint);
}

// Computes the multiplier and the shift for the factor a * b / c, by which the accelerator brings
// results to the scale of the output if input or output aren't integers. Also decides whether it
// can hold them.
FloatRequantMultiplier::FloatRequantMultiplier(DataType output, int32_t zeroPoint, float a, float b,
                                               float c) {
  constexpr int32_t kMaxExponent = 127;    // that a command can hold
  constexpr double kMinFactor = 0x1p-131;  // factors up to this one aren't valid
  zeroPoint_ = zeroPoint;
  const double value = a * b / double{c};
  if (!IsFactor(value)) return;  // isValid_ stays false

  // Write the factor as mantissa * 2^exponent, with an exponent that a command can hold.
  Fraction factor = Split(value);
  factor.MoveExponentInto(-kMaxExponent, kMaxExponent);
  std::tie(multiplier_, shift_) = SplitToFixedPoint(factor);

  // A mantissa above 2 means that the exponent had to be lowered.
  isValid_ = factor.mantissa > 0 && factor.mantissa <= 2 && double{a} * b / c > kMinFactor &&
             IsZeroPointValid(output, zeroPoint);
}

std::array<int32_t, 3> FloatRequantMultiplier::GetEncoding() const {
  // A command holds shift + 151, but at most 276. So the largest shift, 126, is held like 125.
  const int32_t shift = LowByte(shift_);
  return {multiplier_, shift == 126 ? 276 : shift + 151, zeroPoint_};
}

// Computes the two factors by which the accelerator multiplies results for a float output, one
// after the other: a power of two, and a second factor. Both are made from the scales a, b and c.
// The scale b belongs to the first step, or to the second one if `scaled` is true, as for float
// inputs.
TwoStageRequantMultiplier::TwoStageRequantMultiplier(TargetId::Kind target, float a, float b,
                                                     float c, bool scaled) {
  constexpr float kFirstDivisor = 256;  // of float inputs; the second step makes up for it
  const float firstScale = scaled ? 1 / kFirstDivisor : b;
  const float secondScale = scaled ? b * kFirstDivisor : c;
  const bool isWide = HasWideShifts(target);

  // value = mantissa * 2^exponent. The first step only multiplies by 2^exponent, so the second one
  // must also multiply by the mantissa.
  const double value = a * firstScale / double{c};
  if (!IsFactor(value)) return;  // isValid_ stays false
  Fraction first = Split(value);
  if (isWide) Saturate(first);

  const float secondFactor = static_cast<float>(first.mantissa) * secondScale;
  if (!IsFactor(secondFactor) || secondFactor == 0) return;
  Fraction second = Split(secondFactor);
  --second.exponent;  // the hardware takes the mantissa to be between 1 and 2
  std::tie(multiplier_, shift_) = SplitToFixedPoint(second);
  firstExponent_ = first.exponent;

  // A command can only hold exponents in these ranges.
  isValid_ = second.exponent >= -110 && second.exponent <= (isWide ? 63 : 80) &&
             first.exponent >= -31 && (isWide || first.exponent <= 0);
}

std::array<int32_t, 3> TwoStageRequantMultiplier::GetEncoding() const {
  return {multiplier_, 27 - LowByte(shift_), -LowByte(firstExponent_)};
}

}  // namespace quiren::zuna
