#pragma once

#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <memory>
#include <utility>

namespace quiren {

// Frees memory that MakeHostMemory allocated.
struct FreeHostMemory {
  void operator()(uint8_t* memory) const {
    if (mapped == 0) return std::free(memory);
    munmap(memory, mapped);
  }
  size_t mapped = 0;  // how many bytes were mapped with mmap, or 0 for memory from the heap
};
using HostMemory = std::unique_ptr<uint8_t[], FreeHostMemory>;

// Returns `size` bytes of memory that contain 0, or nullptr if there isn't enough memory. The zeros
// matter where a tensor has padding that is never written: kernels may read it, and it may be
// stored with a compiled network. Pages of a large block take up memory only once they are used.
inline HostMemory MakeHostMemory(uint64_t size) {
  constexpr size_t kLargePage = 2 << 20;
  if (!std::in_range<ptrdiff_t>(size)) return nullptr;
  if (size < kLargePage) {
    return HostMemory(static_cast<uint8_t*>(std::calloc(std::max<size_t>(size, 1), 1)));
  }

  // Large blocks are mapped, since a heap that has had such blocks returns less of its free memory
  // to the system. Some versions of the kernel place a mapping at the start of a large page only if
  // its length is a multiple of large pages. So the length is rounded up here, and the surplus is
  // unmapped below.
  const size_t whole = size / kLargePage * kLargePage, mapped = whole + kLargePage;
  void* const memory =
      mmap(nullptr, mapped, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  if (memory == MAP_FAILED) return nullptr;
  const size_t page = getpagesize(), used = (size + page - 1) / page * page;
  munmap(static_cast<uint8_t*>(memory) + used, mapped - used);

  // Ask for large pages, which cause fewer page faults. The rest of the block, which wouldn't fill
  // a large page, keeps small ones.
  madvise(memory, whole, MADV_HUGEPAGE);
  return HostMemory(static_cast<uint8_t*>(memory), {static_cast<size_t>(size)});
}

}  // namespace quiren
