#pragma once

#include <llvm/ADT/ArrayRef.h>
#include <llvm/ADT/SmallVector.h>

#include <cstdint>
#include <optional>
#include <vector>

// Finds places for data in one of the buffers on ZUNA's chip. A buffer consists of regions, and
// each region of several units, which are the smallest parts that have an address.

namespace quiren::zuna {

// The units from `begin` to the one before `end`.
struct UnitRange {
  uint32_t size() const { return end - begin; }
  bool operator==(const UnitRange&) const = default;

  uint32_t begin = 0;
  uint32_t end = 0;
};

// Data that needs a place in the buffer. A request can belong to a group, such as all weights. Once
// a region holds data of a group, only requests of the same group can get the rest of this region.
struct MemoryRequest {
  uint32_t size = 0;                  // in bytes; mustn't be 0
  uint32_t alignment = 1;             // `size` is rounded up to a multiple of it
  std::optional<uint8_t> group = {};  // std::nullopt for a request without a group
};
using MemoryRequests = std::vector<MemoryRequest>;

// A part of a buffer. Each region begins where the previous one ends.
struct MemoryRegion {
  uint64_t GetFreeBytes() const { return uint64_t{free.size()} * unitSize; }
  bool IsUnused() const { return free.size() == units; }
  bool IsFull() const { return free.size() == 0; }

  uint32_t units = 0;
  uint32_t unitSize = 0;              // in bytes
  UnitRange free;                     // always the last units of the region
  std::optional<uint8_t> group = {};  // the group that the free units are reserved for
};

// Returns a place for each of `requests`, or std::nullopt if it finds no room for one of them in
// `regions`. Begins with the requests of the group (see MemoryRequest) that needs the most memory.
std::optional<llvm::SmallVector<UnitRange, 8>> AllocateRequests(
    llvm::ArrayRef<MemoryRegion> regions, llvm::ArrayRef<MemoryRequest> requests);

}  // namespace quiren::zuna
