#pragma once

#include <cstdint>

namespace quiren::zuna {

// A real factor in fixed point, as the element-wise and activation stages take it:
// multiplier * 2^(-shift).
struct QuantizedMultiplier {
  // Returns the multiplier and shift that a command holds. The stage always shifts by `hiddenShift`
  // itself, so the command only holds the rest, in five bits. If the rest is too large for these,
  // the multiplier loses its lowest bits instead. If the shift is below `hiddenShift`, the factor
  // is too large for the stage, and the command's shift is 0.
  QuantizedMultiplier FitShift(int32_t hiddenShift) const;

  int32_t multiplier = 0;
  int32_t shift = 0;

  bool operator==(const QuantizedMultiplier&) const = default;
};

// Returns `factor` in fixed point. Its shift still includes the hidden shift of the stage: FitShift
// takes that off. Returns {0, 0} if `factor` is 0 or not finite, or so large that its shift would
// be below `leastShift`, for which most callers pass the hidden shift.
QuantizedMultiplier QuantizeMultiplier(double factor, int32_t leastShift = 0);

// Returns the form in which products of 8-bit numbers hold a factor of 0.5, or one that rounds to
// it: INT32_MAX * 2^(-32), not 2^30 * 2^(-31). Returns the fixed-point form of any other factor as
// it is.
QuantizedMultiplier AdjustMultiplierForQuarterRange(double factor, QuantizedMultiplier quantized);

}  // namespace quiren::zuna
