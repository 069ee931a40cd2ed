#include "proprietary/backends/zuna/weights/ByteCount.h"

#include <algorithm>
#include <array>
#include <cstring>

namespace quiren::zuna {

using Histogram = std::array<uint32_t, 256>;

// Counts the low bytes of `count` units of 16 bits. Neighbouring units are usually counted in
// different histograms, because the CPU would have to wait if it increased the same number twice in
// a row.
static std::array<Histogram, 4> CountLowBytes(const uint8_t* units, size_t count) {
  std::array<Histogram, 4> histograms = {};
  size_t i = 0;
  for (; i + 4 <= count; i += 4) {
    uint64_t fourUnits;
    std::memcpy(&fourUnits, units + 2 * i, sizeof fourUnits);
    for (size_t j = 0; j < 4; ++j) ++histograms[j][fourUnits >> 16 * j & 0xFF];
  }
  for (; i < count; ++i) ++histograms[0][units[2 * i]];
  return histograms;
}

// Returns how often the most frequent low byte occurs in `count` units of 16 bits. Leaves out
// `paddingZeros` units that are 0.
uint32_t CountMostFrequentLowByte(const void* units, size_t count, uint32_t paddingZeros) {
  const auto histograms = CountLowBytes(static_cast<const uint8_t*>(units), count);
  uint32_t highestCount = 0;
  for (size_t byte = 0; byte < 256; ++byte) {
    uint32_t total = 0;
    for (const Histogram& histogram : histograms) total += histogram[byte];
    if (byte == 0) total -= paddingZeros;
    highestCount = std::max(highestCount, total);
  }
  return highestCount;
}

}  // namespace quiren::zuna
