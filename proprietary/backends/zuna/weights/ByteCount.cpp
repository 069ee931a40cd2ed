#include "proprietary/backends/zuna/weights/ByteCount.h"

#include <algorithm>
#include <array>
#include <cstring>

namespace quiren::zuna {

// Returns how often the most frequent low byte occurs in `count` units of 16 bits. This tells
// quickly that compressing a filter isn't worth it: compression leaves out the most frequent unit,
// which can't be more frequent than its low byte. `ignoredZeros` of the zeros don't count.
uint32_t CountMostFrequentLowByte(const void* units, size_t count, uint32_t ignoredZeros) {
  // Four histograms, one for each of four neighbouring units. With a single one, the CPU would have
  // to finish counting a byte before it could count an equal one next to it.
  std::array<std::array<uint32_t, 256>, 4> counts = {};

  const auto* bytes = static_cast<const uint8_t*>(units);
  size_t i = 0;

  // Count the low bytes of four units at a time, and then those of the rest. The low byte of each
  // unit comes first.
  for (; i + 4 <= count; i += 4) {
    uint64_t fourUnits;
    std::memcpy(&fourUnits, bytes + 2 * i, sizeof fourUnits);
    for (size_t j = 0; j < 4; ++j) ++counts[j][fourUnits >> 16 * j & 0xFF];
  }
  for (; i < count; ++i) ++counts[0][bytes[2 * i]];
  counts[0][0] -= ignoredZeros;

  // Add up the four histograms.
  uint32_t highestCount = 0;
  for (size_t byte = 0; byte < 256; ++byte) {
    const uint32_t total = counts[0][byte] + counts[1][byte] + counts[2][byte] + counts[3][byte];
    highestCount = std::max(highestCount, total);
  }
  return highestCount;
}

}  // namespace quiren::zuna
