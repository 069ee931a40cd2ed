#include "common/BulkMemory.h"

#include <sys/mman.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <mutex>

namespace quiren {
namespace {

constexpr size_t kAlignment = 64;
constexpr size_t kLargePage = 2 << 20;
#ifdef __SANITIZE_ADDRESS__
constexpr size_t kLeastShared = ~size_t{0};  // the sanitizer watches the ends of the heap's blocks
#else
constexpr size_t kLeastShared = 32 << 10;  // the heap has room for less, which others have touched
#endif

constexpr uintptr_t Align(uintptr_t place, size_t alignment) {
  return (place + alignment - 1) / alignment * alignment;
}

// Large pages that blocks are cut from, one behind the other. Lies at their beginning.
struct alignas(kAlignment) Region {
  uint8_t* GetBegin() { return reinterpret_cast<uint8_t*>(this); }
  size_t GetRoom() const { return size - used; }

  size_t size;
  size_t used = sizeof(Region);
  size_t touched = sizeof(Region);  // zero from here on
  size_t blocks = 0;
};

// What lies before each block.
struct alignas(kAlignment) BlockHeader {
  Region* region;
  size_t size;
  void* heapBlock;  // instead of a region
};

Region* MapRegion(size_t size) {
  void* const mapped = mmap(nullptr, size + kLargePage, PROT_READ | PROT_WRITE,
                            MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
  if (mapped == MAP_FAILED) return nullptr;
  uint8_t* const begin = static_cast<uint8_t*>(mapped);
  const size_t before =
      Align(reinterpret_cast<uintptr_t>(begin), kLargePage) - reinterpret_cast<uintptr_t>(begin);
  if (before > 0) munmap(begin, before);
  if (before < kLargePage) munmap(begin + before + size, kLargePage - before);
  madvise(begin + before, size, MADV_HUGEPAGE);  // changes nothing but the speed
  return new (begin + before) Region{size};
}

class Regions {
 public:
  BlockHeader* Allocate(size_t size, bool isZeroed) {
    std::unique_lock lock(mutex_);
    Region* region = newest_;
    if (!region || region->GetRoom() < size) {
      region = MapRegion(Align(sizeof(Region) + size, kLargePage));
      if (!region) return nullptr;
    }
    uint8_t* const block = region->GetBegin() + region->used;
    const size_t end = region->used + size;
    const size_t old = std::min(region->touched, end) - region->used;
    region->used = end;
    region->touched = std::max(region->touched, end);
    ++region->blocks;
    // The one with more room serves the next.
    if (!newest_ || newest_->GetRoom() < region->GetRoom()) {
      if (newest_ && newest_->blocks == 0) munmap(newest_, newest_->size);
      newest_ = region;
    }
    lock.unlock();
    if (isZeroed) std::memset(block, 0, old);
    return new (block) BlockHeader{region, size, nullptr};
  }

  void Free(BlockHeader* header) {
    const std::lock_guard lock(mutex_);
    Region& region = *header->region;
    if (--region.blocks > 0) {
      // What shares a page with others waits for them.
      const auto begin = reinterpret_cast<uintptr_t>(header);
      const uintptr_t first = Align(begin, kLargePage);
      const uintptr_t end = (begin + header->size) / kLargePage * kLargePage;
      if (first < end) madvise(reinterpret_cast<void*>(first), end - first, MADV_DONTNEED);
    } else if (&region == newest_ && region.size == kLargePage) {
      region.used = sizeof(Region);
    } else {
      if (&region == newest_) newest_ = nullptr;
      munmap(&region, region.size);
    }
  }

 private:
  std::mutex mutex_;
  Region* newest_ = nullptr;  // stays when it is empty, unless it is large
};

// Never destroyed: what others hold may go later.
Regions& GetRegions() {
  static Regions& regions = *new Regions;
  return regions;
}

BlockHeader* AllocateFromHeap(size_t size, bool isZeroed) {
  size += kAlignment;
  void* const memory = isZeroed ? std::calloc(size, 1) : std::malloc(size);
  if (!memory) return nullptr;
  const uintptr_t place = Align(reinterpret_cast<uintptr_t>(memory), kAlignment);
  return new (reinterpret_cast<void*>(place)) BlockHeader{nullptr, size, memory};
}

BulkMemory Make(uint64_t size, bool isZeroed) {
  if (size > std::numeric_limits<ptrdiff_t>::max() - 2 * kLargePage) return nullptr;
  const size_t whole = Align(sizeof(BlockHeader) + size, kAlignment);
  BlockHeader* const header = size < kLeastShared ? AllocateFromHeap(whole, isZeroed)
                                                  : GetRegions().Allocate(whole, isZeroed);
  return BulkMemory(header ? reinterpret_cast<uint8_t*>(header + 1) : nullptr);
}

}  // namespace

BulkMemory MakeBulkMemory(uint64_t size) { return Make(size, /*isZeroed=*/false); }

BulkMemory MakeZeroedBulkMemory(uint64_t size) { return Make(size, /*isZeroed=*/true); }

void FreeBulkMemory::operator()(void* memory) const {
  BlockHeader* const header = static_cast<BlockHeader*>(memory) - 1;
  if (header->region) {
    GetRegions().Free(header);
  } else {
    std::free(header->heapBlock);
  }
}

}  // namespace quiren
