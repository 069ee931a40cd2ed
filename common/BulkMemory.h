#pragma once

#include <cstddef>
#include <cstdint>
#include <limits>
#include <memory>
#include <new>
#include <vector>

// Memory for weights and other bulk data.
//
// To touch a page for the first time costs more than to fill it, and a network's weights take
// thousands. Here blocks share large pages, where the system has them.

namespace quiren {

struct FreeBulkMemory {
  void operator()(void* memory) const;
};
using BulkMemory = std::unique_ptr<uint8_t[], FreeBulkMemory>;

// Aligned to 64 bytes, not initialised. Null when there isn't so much. From any thread.
BulkMemory MakeBulkMemory(uint64_t size);
// Of a large block only the pages that are used cost anything.
BulkMemory MakeZeroedBulkMemory(uint64_t size);

// For containers.
template <class T>
struct BulkAllocator {
  using value_type = T;

  BulkAllocator() = default;
  template <class U>
  BulkAllocator(const BulkAllocator<U>&) {}

  T* allocate(size_t count) {
    BulkMemory memory;
    if (count <= std::numeric_limits<size_t>::max() / sizeof(T)) {
      memory = MakeBulkMemory(count * sizeof(T));
    }
    if (!memory) throw std::bad_alloc();
    return reinterpret_cast<T*>(memory.release());
  }
  void deallocate(T* memory, size_t) { FreeBulkMemory()(memory); }
  bool operator==(const BulkAllocator&) const = default;
};
template <class T>
using BulkVector = std::vector<T, BulkAllocator<T>>;

// For a thread that is about to make megabytes of small blocks: its heap goes on with large pages.
// Only the first call in a process does something.
void UseLargePagesForHeap();

}  // namespace quiren
