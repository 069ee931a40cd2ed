#include "proprietary/backends/zuna/QuantizedMultiplier.h"

#include <algorithm>
#include <cmath>

namespace quiren::zuna {

// The multiplier of 0.5, whose shift is 31.
constexpr int32_t kHalf = 1 << 30;

QuantizedMultiplier QuantizedMultiplier::FitShift(int32_t hiddenShift) const {
  if (multiplier == 0 || shift < hiddenShift) return {multiplier, 0};
  const int32_t maxShift = hiddenShift + 31;  // the command's five bits hold up to 31
  return {multiplier >> std::clamp(shift - maxShift, 0, 31),
          std::min(shift, maxShift) - hiddenShift};
}

QuantizedMultiplier QuantizeMultiplier(double factor, int32_t leastShift) {
  if (factor == 0 || !std::isfinite(factor)) return {};

  // factor = mantissa * 2^exponent, with a mantissa from 0.5 to 1, of which 31 bits are kept.
  int exponent;
  int64_t multiplier = std::llround(std::ldexp(std::frexp(factor, &exponent), 31));
  if (std::abs(multiplier) > INT32_MAX) {  // the mantissa was rounded up to 1
    multiplier /= 2;
    ++exponent;
  }
  if (31 - exponent < leastShift) return {};
  return {static_cast<int32_t>(multiplier), 31 - exponent};
}

QuantizedMultiplier AdjustMultiplierForQuarterRange(double factor, QuantizedMultiplier quantized) {
  if (!(factor > 0.25 && factor <= 0.5) || quantized.shift != 31) return quantized;
  return {quantized.multiplier == kHalf ? INT32_MAX : 2 * quantized.multiplier, 32};
}

}  // namespace quiren::zuna
