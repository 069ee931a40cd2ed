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

// Returns the multiplier and the shift of a RequantMultiplier.
std::pair<int32_t, int32_t> SplitToFixedPoint(const Fraction& factor) {
  constexpr int64_t kOne = int64_t{1} << 31;  // a mantissa of 1, which has no room in 32 bits
  if (factor.mantissa == 0) return {0, 0};
  const int64_t multiplier = std::llround(std::min(std::ldexp(factor.mantissa, 31), 0x1p62));
  if (multiplier > kOne) LogInfo("Multiplier is out of range, may exist accuracy issue !");
  if (factor.exponent >= -31 && multiplier < kOne) {
    return {static_cast<int32_t>(multiplier), -factor.exponent};
  }
  return {static_cast<int32_t>(multiplier / 2), -factor.exponent - 1};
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

IntRequantMultiplier::IntRequantMultiplier(TargetId::Kind target, DataType output,
                                           int32_t zeroPoint, bool perChannel, float a, float b,
                                           float c) {
  zeroPoint_ = zeroPoint;
  const double value = a * b / double{c};
  if (!IsFactor(value)) return;
  Fraction factor = Split(value);
  if (HasWideShifts(target)) {
    Saturate(factor);
  } else {
    factor.MoveExponentInto(-32, 0);
  }
  std::tie(multiplier_, shift_) = SplitToFixedPoint(factor);
  isValid_ = factor.mantissa <= 2 && (perChannel || IsShiftValid(target, output, shift_)) &&
             IsZeroPointValid(output, zeroPoint);
}

FloatRequantMultiplier::FloatRequantMultiplier(DataType output, int32_t zeroPoint, float a, float b,
                                               float c) {
  zeroPoint_ = zeroPoint;
  const double value = a * b / double{c};
  if (!IsFactor(value)) return;
  Fraction factor = Split(value);
  factor.MoveExponentInto(-127, 127);
  std::tie(multiplier_, shift_) = SplitToFixedPoint(factor);
  const double minFactor = std::ldexp(1, -131);
  isValid_ = factor.mantissa > 0 && factor.mantissa <= 2 && double{a} * b / c > minFactor &&
             IsZeroPointValid(output, zeroPoint);
}

std::array<int32_t, 3> FloatRequantMultiplier::GetEncoding() const {
  // A command holds the shift plus 151, up to 276: the largest shift, 126, is held like 125.
  const int32_t shift = LowByte(shift_);
  return {multiplier_, shift == 126 ? 276 : shift + 151, zeroPoint_};
}

TwoStageRequantMultiplier::TwoStageRequantMultiplier(TargetId::Kind target, float a, float b,
                                                     float c, bool scaled) {
  const float firstScale = scaled ? 1 / 256.0f : b;
  const float secondScale = scaled ? b * 256 : c;
  const bool isWide = HasWideShifts(target);

  // The first step multiplies by 2^exponent only, and leaves the mantissa to the second one.
  const double value = a * firstScale / double{c};
  if (!IsFactor(value)) return;
  Fraction first = Split(value);
  if (isWide) Saturate(first);

  const float rest = static_cast<float>(first.mantissa) * secondScale;
  if (!IsFactor(rest) || rest == 0) return;
  Fraction second = Split(rest);
  --second.exponent;  // the hardware takes the mantissa to be between 1 and 2
  std::tie(multiplier_, shift_) = SplitToFixedPoint(second);
  firstExponent_ = first.exponent;

  // The ranges of exponents that a command can hold.
  isValid_ = second.exponent >= -110 && second.exponent <= (isWide ? 63 : 80) &&
             first.exponent >= -31 && (isWide || first.exponent <= 0);
}

std::array<int32_t, 3> TwoStageRequantMultiplier::GetEncoding() const {
  return {multiplier_, 27 - LowByte(shift_), -LowByte(firstExponent_)};
}

}  // namespace quiren::zuna
