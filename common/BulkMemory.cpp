#include "common/BulkMemory.h"

#include <sys/mman.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <limits>
#include <memory>
#include <mutex>
#include <unordered_map>
#include <utility>

namespace quiren {
namespace {

constexpr size_t kAlignment = 64;
constexpr size_t kLargePage = 2 << 20;
#ifdef __SANITIZE_ADDRESS__
constexpr size_t kLeastShared = 16 << 20;  // the sanitizer watches the ends of the heap's blocks
#else
constexpr size_t kLeastShared = 4 << 10;  // what is smaller shares its page on the heap, too
#endif

constexpr size_t Align(size_t size, size_t alignment) {
  return (size + alignment - 1) / alignment * alignment;
}

// Large pages that blocks are cut from, one behind the other.
class Region {
 public:
  // Null when there is no room for so much.
  static std::shared_ptr<Region> Map(size_t size) {
    void* const mapped = mmap(nullptr, size + kLargePage, PROT_READ | PROT_WRITE,
                              MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
    if (mapped == MAP_FAILED) return nullptr;
    uint8_t* const start = static_cast<uint8_t*>(mapped);
    const size_t before = -reinterpret_cast<uintptr_t>(start) % kLargePage;
    if (before > 0) munmap(start, before);
    munmap(start + before + size, kLargePage - before);
    madvise(start + before, size, MADV_HUGEPAGE);  // changes nothing but the speed
    return std::make_shared<Region>(start + before, size);
  }
  Region(uint8_t* start, size_t bytes) : begin(start), size(bytes) {}
  ~Region() { munmap(begin, size); }
  Region(const Region&) = delete;
  Region& operator=(const Region&) = delete;

  size_t GetRoom() const { return size - used; }
  // Gives back the pages that only this block has.
  void Forget(const uint8_t* block, size_t bytes) {
    const size_t first = Align(block - begin, kLargePage);
    const size_t end = (block - begin + bytes) / kLargePage * kLargePage;
    if (first < end) madvise(begin + first, end - first, MADV_DONTNEED);
  }

  uint8_t* const begin;
  const size_t size;
  size_t used = 0;
  size_t touched = 0;  // zero from here on
};

class Regions {
 public:
  uint8_t* Allocate(size_t size, bool isZeroed) {
    std::unique_lock lock(mutex_);
    std::shared_ptr<Region> region = newest_;
    if (!region || region->GetRoom() < size) region = Region::Map(Align(size, kLargePage));
    if (!region) return nullptr;
    uint8_t* const block = region->begin + region->used;
    blocks_.emplace(block, Block{region, size});
    const size_t end = region->used + size;
    const size_t old = std::min(region->touched, end) - region->used;
    region->used = end;
    region->touched = std::max(region->touched, end);
    // The one with more room serves the next.
    if (!newest_ || newest_->GetRoom() < region->GetRoom()) newest_ = region;
    lock.unlock();
    if (isZeroed) std::memset(block, 0, old);
    return block;
  }

  // False when no region has such a block.
  bool Free(uint8_t* memory) {
    const std::lock_guard lock(mutex_);
    const auto found = blocks_.find(memory);
    if (found == blocks_.end()) return false;
    const Block block = std::move(found->second);
    blocks_.erase(found);
    const bool isNewest = block.region == newest_;
    if (block.region.use_count() > 1 + isNewest) {
      block.region->Forget(memory, block.size);
    } else if (isNewest && newest_->size == kLargePage) {
      newest_->used = 0;  // stays for the next
    } else if (isNewest) {
      newest_ = nullptr;
    }
    return true;
  }

 private:
  struct Block {
    std::shared_ptr<Region> region;
    size_t size;
  };

  std::mutex mutex_;
  std::unordered_map<const uint8_t*, Block> blocks_;
  std::shared_ptr<Region> newest_;
};

// Never destroyed: what others hold may go later.
Regions& GetRegions() {
  static Regions& regions = *new Regions;
  return regions;
}

BulkMemory Make(uint64_t size, bool isZeroed) {
  if (size > std::numeric_limits<ptrdiff_t>::max() - 2 * kLargePage) return nullptr;
  const size_t whole = Align(std::max<size_t>(size, 1), kAlignment);
  if (whole >= kLeastShared) return BulkMemory(GetRegions().Allocate(whole, isZeroed));
  void* const memory = std::aligned_alloc(kAlignment, whole);
  if (memory && isZeroed) std::memset(memory, 0, whole);
  return BulkMemory(static_cast<uint8_t*>(memory));
}

}  // namespace

BulkMemory MakeBulkMemory(uint64_t size) { return Make(size, /*isZeroed=*/false); }

BulkMemory MakeZeroedBulkMemory(uint64_t size) { return Make(size, /*isZeroed=*/true); }

void UseLargePagesForHeap() {
  static std::once_flag isDone;
  std::call_once(isDone, [] {
    constexpr size_t kSize = 4 * kLargePage;
    // Volatile, since compilers drop allocations that seem to have no effect.
    static void* volatile block;
    // Once a large block has been unmapped, the heap serves such blocks itself, and keeps them.
    block = std::malloc(kSize + kLargePage);
    std::free(block);
    block = std::malloc(kSize);
    if (!block) return;
    const size_t before = -reinterpret_cast<uintptr_t>(block) % kLargePage;
    madvise(static_cast<uint8_t*>(block) + before, kSize - kLargePage, MADV_HUGEPAGE);
    std::free(block);
    // Where that block was, the heap goes on. This one stays, and is never touched, so that the
    // next ones lie in large pages.
    block = std::malloc(before);
  });
}

void FreeBulkMemory::operator()(void* memory) const {
  if (!GetRegions().Free(static_cast<uint8_t*>(memory))) std::free(memory);
}

}  // namespace quiren
