#pragma once

#include <sys/mman.h>

#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <memory>
#include <utility>

namespace quiren {

inline constexpr size_t kLargePage = 2 << 20;

// Zeroed, and the caller's until munmap. Null when there isn't so much.
inline uint8_t* MapPages(size_t size) {
  // Large pages are much faster to touch for the first time. A mapping begins with one only where
  // it is as long as several.
  const size_t large = size / kLargePage * kLargePage, mapped = large ? large + kLargePage : size;
  void* const memory =
      mmap(nullptr, mapped, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  if (memory == MAP_FAILED) return nullptr;
  mremap(memory, mapped, size, 0);
  madvise(memory, large, MADV_HUGEPAGE);
  return static_cast<uint8_t*>(memory);
}

struct FreeHostMemory {
  void operator()(uint8_t* memory) const {
    if (mapped == 0) return std::free(memory);
    munmap(memory, mapped);
  }
  size_t mapped = 0;  // 0: it is from the heap
};
using HostMemory = std::unique_ptr<uint8_t[], FreeHostMemory>;

// Null when there isn't so much. Zeroed, since kernels may read padding that nobody writes, and
// networks are stored with it; of a large block only the pages that are used cost anything.
inline HostMemory MakeHostMemory(uint64_t size) {
  if (!std::in_range<ptrdiff_t>(size)) return nullptr;
  if (size >= kLargePage) return HostMemory(MapPages(size), {static_cast<size_t>(size)});
  return HostMemory(static_cast<uint8_t*>(std::calloc(std::max<size_t>(size, 1), 1)));
}

}  // namespace quiren
