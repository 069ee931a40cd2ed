#pragma once

#include <cstddef>
#include <cstdint>

namespace quiren::zuna {

// How often the most frequent lower byte comes up among units of 16 bits, `ignoredZeros` zeros
// less. No unit is more frequent than its lower byte, and bytes are counted far faster: that shows
// of most filters that they aren't worth compressing.
uint32_t CountMostFrequentLowByte(const void* units, size_t count, uint32_t ignoredZeros = 0);

}  // namespace quiren::zuna
