#pragma once

#include <cstddef>
#include <cstdint>
#include <utility>

namespace quiren::util {

// Two variants of FarmHash that give the same value on every CPU. Cache files contain such values,
// so the functions must never change.
uint64_t FarmHash64(const void* bytes, size_t length);
// Returns the low and the high 64 bits of a 128-bit hash.
std::pair<uint64_t, uint64_t> FarmHash128(const void* bytes, size_t length);

}  // namespace quiren::util
