#pragma once

#include <cstdint>
#include <limits>

namespace quiren::zuna {

// multiplier * 2^-shift, as the element-wise and activation stages take factors. The multiplier of
// a factor other than 0 has 31 significant bits.
struct QuantizedMultiplier {
  int32_t multiplier = 0;
  int32_t shift = 0;

  bool operator==(const QuantizedMultiplier&) const = default;
};

// Large factors have small shifts. Those beyond the least one that a stage holds become {0, 0}, and
// so do factors that aren't finite.
QuantizedMultiplier QuantizeMultiplier(double factor,
                                       int32_t leastShift = std::numeric_limits<int32_t>::min());

// Multiplications of bytes take 1/2 in another form: the largest multiplier, one shift further on.
QuantizedMultiplier AdjustMultiplierForQuarterRange(double factor, QuantizedMultiplier quantized);

}  // namespace quiren::zuna
