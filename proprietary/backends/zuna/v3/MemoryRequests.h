#pragma once

#include <llvm/ADT/ArrayRef.h>
#include <llvm/ADT/SmallVector.h>

#include <cstdint>
#include <optional>
#include <vector>

// Places the data of a command in one of the buffers on the chip. A buffer is divided into units of
// equal size, its smallest addressable parts, and consists of regions of several units.

namespace quiren::zuna {

// The units from `begin` up to, but without `end`.
struct UnitRange {
  uint32_t size() const { return end - begin; }
  bool operator==(const UnitRange&) const = default;

  uint32_t begin = 0;
  uint32_t end = 0;
};

// Data that needs a place. A region that holds data of a group, such as all weights, is reserved
// for that group.
struct MemoryRequest {
  uint32_t size = 0;                  // in bytes
  uint32_t alignment = 1;             // `size` is rounded up to a multiple of it
  std::optional<uint8_t> group = {};  // std::nullopt reserves nothing
};
using MemoryRequests = std::vector<MemoryRequest>;

// A part of a buffer. Each region begins where the one before it ends.
struct MemoryRegion {
  uint64_t GetCapacity() const { return uint64_t{free.size()} * unitSize; }
  bool IsFree() const { return free.size() == units; }

  uint32_t units = 0;
  uint32_t unitSize = 0;              // in bytes
  UnitRange free;                     // always the last units of the region
  std::optional<uint8_t> group = {};  // the group that the free units are reserved for
};

// Returns a place for each request, or std::nullopt if one of them doesn't fit. The group that
// needs the most memory gets its regions first.
std::optional<llvm::SmallVector<UnitRange, 8>> AllocateRequests(
    llvm::ArrayRef<MemoryRegion> regions, llvm::ArrayRef<MemoryRequest> requests);

}  // namespace quiren::zuna
