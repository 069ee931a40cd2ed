#pragma once

#include <cstddef>
#include <cstdint>
#include <utility>

namespace quiren::util {

// Variants of FarmHash that give the same value on every processor. Cache files hold such values: a
// hash must never change.
uint64_t FarmHash64(const void* bytes, size_t length);
// {low half, high half}
std::pair<uint64_t, uint64_t> FarmHash128(const void* bytes, size_t length);

}  // namespace quiren::util
