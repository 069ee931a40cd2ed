/*
 * Splits a real factor into a rounded integer mantissa and a right shift; 0.375, for example,
 * becomes 0.75 * 2^31 and 32.
 */
#include "proprietary/backends/zuna/QuantizeMultiplier.h"

#include <cmath>

namespace quiren::zuna {

QuantizedMultiplier QuantizeMultiplier(double factor, int32_t leastShift) {
  if (factor == 0 || !std::isfinite(factor)) return {};
  int exponent = 0;
  double multiplier = std::round(std::ldexp(std::frexp(factor, &exponent), 31));
  // A mantissa just below 1 can round up to 2^31, which int32_t can't hold.
  if (std::abs(multiplier) == 0x1p31) {
    multiplier /= 2;
    ++exponent;
  }
  if (31 - exponent < leastShift) return {};
  return {static_cast<int32_t>(multiplier), 31 - exponent};
}

QuantizedMultiplier AdjustMultiplierForQuarterRange(double factor, QuantizedMultiplier quantized) {
  constexpr QuantizedMultiplier kHalf = {1 << 30, 31};
  // Factors slightly above 0.5 can round to kHalf too, but keep it.
  if (factor > 0.5 || quantized != kHalf) return quantized;
  return {std::numeric_limits<int32_t>::max(), 32};
}

}  // namespace quiren::zuna
