#pragma once

#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <memory>
#include <utility>

namespace quiren {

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
  constexpr size_t kLargePage = 2 << 20;
  if (!std::in_range<ptrdiff_t>(size)) return nullptr;
  if (size < kLargePage) {
    return HostMemory(static_cast<uint8_t*>(std::calloc(std::max<size_t>(size, 1), 1)));
  }
  // Not from the heap: once it has had such blocks, it keeps more of what the caller frees. Only a
  // mapping whose length is one of whole large pages begins with one.
  const size_t whole = size / kLargePage * kLargePage, mapped = whole + kLargePage;
  void* const memory =
      mmap(nullptr, mapped, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  if (memory == MAP_FAILED) return nullptr;
  // Large pages are much faster to touch for the first time. What is left over gets small ones, so
  // that it takes no more than it uses.
  const size_t page = getpagesize(), used = (size + page - 1) / page * page;
  munmap(static_cast<uint8_t*>(memory) + used, mapped - used);
  madvise(memory, whole, MADV_HUGEPAGE);
  return HostMemory(static_cast<uint8_t*>(memory), {static_cast<size_t>(size)});
}

}  // namespace quiren
