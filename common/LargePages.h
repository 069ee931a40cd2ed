#pragma once

#include <sys/mman.h>

#include <cstddef>
#include <cstdint>

namespace quiren {

// For memory that will be written from end to end, or null. In large pages, where the system has
// them, the first touch costs a fraction. Changes nothing else.
inline void UseLargePages(void* memory, size_t size) {
  constexpr uintptr_t kLargePage = 2 << 20;
  const auto begin = reinterpret_cast<uintptr_t>(memory);
  const uintptr_t first = (begin + kLargePage - 1) / kLargePage * kLargePage;
  const uintptr_t end = (begin + size) / kLargePage * kLargePage;
  if (memory && first < end) madvise(reinterpret_cast<void*>(first), end - first, MADV_HUGEPAGE);
}

}  // namespace quiren
