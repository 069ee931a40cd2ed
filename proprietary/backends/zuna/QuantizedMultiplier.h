#pragma once

#include <cstdint>

namespace quiren::zuna {

// A real factor in fixed point: multiplier * 2^(-shift). With such factors, the accelerator's
// element-wise stage and its activation stage rescale integers.
struct QuantizedMultiplier {
  // Returns the multiplier and shift that a command holds. The accelerator always shifts by
  // `hiddenShift` bits, so the command's shift is `shift - hiddenShift`. It can be at most 31: for
  // a larger shift, the multiplier loses its lowest bits instead. If `shift` is below
  // `hiddenShift`, the factor is too large for the accelerator, and the command's shift is 0.
  QuantizedMultiplier FitShift(int32_t hiddenShift) const;

  int32_t multiplier = 0;
  int32_t shift = 0;

  bool operator==(const QuantizedMultiplier&) const = default;
};

// Returns `factor` in fixed point. To get the multiplier and the shift that a command holds, call
// FitShift on the result. Returns {0, 0} if `factor` is 0 or not finite, or so large that its shift
// would be below `leastShift`.
QuantizedMultiplier QuantizeMultiplier(double factor, int32_t leastShift = 0);

// Returns the multiplier and shift of `factor` for a command that multiplies two 8-bit operands.
// Normally, this is `quantized`, the result of QuantizeMultiplier for `factor`. Only a factor that
// is 0.5, or rounds up to it, is different: such a command holds it as INT32_MAX * 2^(-32) instead
// of 2^30 * 2^(-31).
QuantizedMultiplier AdjustMultiplierForQuarterRange(double factor, QuantizedMultiplier quantized);

}  // namespace quiren::zuna
