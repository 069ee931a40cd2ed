#include "proprietary/backends/zuna/weights/ByteCount.h"

#include <algorithm>
#include <array>
#include <cstring>

namespace quiren::zuna {

uint32_t CountMostFrequentLowByte(const void* units, size_t count, uint32_t ignoredZeros) {
  // Four histograms, one for each of four neighbouring units. With a single one, the CPU would have
  // to finish counting a byte before it could count an equal one next to it.
  std::array<std::array<uint32_t, 256>, 4> counts = {};
  const auto* bytes = static_cast<const uint8_t*>(units);
  size_t i = 0;
  for (; i + 4 <= count; i += 4) {
    uint64_t fourUnits;
    std::memcpy(&fourUnits, bytes + 2 * i, sizeof fourUnits);
    for (size_t j = 0; j < 4; ++j) ++counts[j][fourUnits >> 16 * j & 0xFF];
  }
  for (; i < count; ++i) ++counts[0][bytes[2 * i]];
  counts[0][0] -= ignoredZeros;

  uint32_t most = 0;
  for (size_t value = 0; value < 256; ++value) {
    most =
        std::max(most, counts[0][value] + counts[1][value] + counts[2][value] + counts[3][value]);
  }
  return most;
}

}  // namespace quiren::zuna
