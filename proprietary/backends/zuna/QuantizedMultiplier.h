#pragma once

#include <cstdint>

namespace quiren::zuna {

// A real factor as the element-wise and activation stages hold it: multiplier * 2^(-shift).
struct QuantizedMultiplier {
  // With a shift that counts from `hiddenShift`, which the stage adds by itself, and has five bits.
  // What is too small for it loses bits of the multiplier; what is too large stays too small.
  QuantizedMultiplier FitShift(int32_t hiddenShift) const;

  int32_t multiplier = 0;
  int32_t shift = 0;

  bool operator==(const QuantizedMultiplier&) const = default;
};

// 0 for a factor that isn't finite, and for one that needs a shift below `leastShift`: it is too
// large for the stage.
QuantizedMultiplier QuantizeMultiplier(double factor, int32_t leastShift = 0);

// Products of 8-bit numbers have a bit more for factors of a half and just above a quarter.
QuantizedMultiplier AdjustMultiplierForQuarterRange(double factor, QuantizedMultiplier quantized);

}  // namespace quiren::zuna
