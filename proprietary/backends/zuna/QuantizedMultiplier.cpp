#include "proprietary/backends/zuna/QuantizedMultiplier.h"

#include <algorithm>
#include <cmath>

namespace quiren::zuna {

// The multiplier that stands for a factor of 0.5, together with a shift of 31.
constexpr int32_t kHalf = 1 << 30;

// Returns the multiplier and the shift that a command holds. The accelerator always shifts by
// `hiddenShift` bits, and the command says how many more.
QuantizedMultiplier QuantizedMultiplier::FitShift(int32_t hiddenShift) const {
  if (multiplier == 0 || shift < hiddenShift) return {multiplier, 0};
  const int32_t maxShift = hiddenShift + 31;  // the command's five bits hold up to 31
  if (shift <= maxShift) return {multiplier, shift - hiddenShift};
  // The command can't hold such a large shift, so shift the multiplier itself by the remaining
  // bits.
  return {multiplier >> std::min(shift - maxShift, 31), maxShift - hiddenShift};
}

// Returns `factor` as multiplier * 2^(-shift), the form in which the accelerator rescales integers.
// Returns {0, 0} if `factor` is so large that its shift would be less than `leastShift`, the
// smallest shift that the accelerator supports.
QuantizedMultiplier QuantizeMultiplier(double factor, int32_t leastShift) {
  if (factor == 0 || !std::isfinite(factor)) return {};

  // factor = mantissa * 2^exponent, with a mantissa from 0.5 to 1, of which 31 bits are kept.
  constexpr int32_t kMantissaBits = 31;
  int exponent;
  const double mantissa = std::frexp(factor, &exponent);
  int64_t multiplier = std::llround(std::ldexp(mantissa, kMantissaBits));
  const bool wasRoundedUpToOne = std::abs(multiplier) > INT32_MAX;
  if (wasRoundedUpToOne) {
    multiplier /= 2;
    ++exponent;
  }

  const int32_t shift = kMantissaBits - exponent;
  if (shift < leastShift) return {};
  return {static_cast<int32_t>(multiplier), shift};
}

// Returns the multiplier and shift of `factor` for a command that multiplies two 8-bit operands.
// `quantized` is what QuantizeMultiplier returns for `factor`. This function only changes it if the
// factor is 0.5 or rounds up to it: 2^30 with a shift of 31 then becomes INT32_MAX with a shift of
// 32.
QuantizedMultiplier AdjustMultiplierForQuarterRange(double factor, QuantizedMultiplier quantized) {
  if (!(factor > 0.25 && factor <= 0.5) || quantized.shift != 31) return quantized;
  // Here, the multiplier is always kHalf: up to 0.5, no other multiplier has a shift of 31. So
  // `2 * quantized.multiplier` is never used.
  return {quantized.multiplier == kHalf ? INT32_MAX : 2 * quantized.multiplier, 32};
}

}  // namespace quiren::zuna
