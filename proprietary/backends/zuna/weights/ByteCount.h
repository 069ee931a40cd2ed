#pragma once

#include <cstddef>
#include <cstdint>

namespace quiren::zuna {

// Returns how often the most frequent low byte occurs in `count` units of 16 bits, without counting
// `ignoredZeros` of the zeros.
//
// Filters are compressed by leaving out their most frequent unit. No unit occurs more often than
// its low byte, and bytes are counted far faster than units. For most filters this number is
// already too small for compression to be worth it.
uint32_t CountMostFrequentLowByte(const void* units, size_t count, uint32_t ignoredZeros = 0);

}  // namespace quiren::zuna
