#pragma once

#include <cstddef>
#include <cstdint>

namespace quiren::zuna {

// Returns how often the most frequent low byte occurs in `count` units of 16 bits. `paddingZeros`
// of the units are zeros that only pad the others, and don't count.
//
// Filters are normally compressed by leaving out their most frequent unit, which can't occur more
// often than its low byte. If this number is too small for compression to be worth it, callers
// needn't count whole units.
uint32_t CountMostFrequentLowByte(const void* units, size_t count, uint32_t paddingZeros = 0);

}  // namespace quiren::zuna
