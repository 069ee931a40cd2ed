#pragma once

#include <memory_resource>

#include "common/BulkMemory.h"

namespace quiren {

// Bulk memory for std::pmr, whose pools make small objects of it.
class BulkResource : public std::pmr::memory_resource {
 public:
  static BulkResource* Get() {
    static BulkResource resource;
    return &resource;
  }

 private:
  void* do_allocate(size_t size, size_t) override {
    return BulkAllocator<uint8_t>().allocate(size);
  }
  void do_deallocate(void* memory, size_t, size_t) override { FreeBulkMemory()(memory); }
  bool do_is_equal(const memory_resource& other) const noexcept override { return this == &other; }
};

}  // namespace quiren
