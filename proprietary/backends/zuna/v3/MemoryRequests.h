#pragma once

#include <llvm/ADT/ArrayRef.h>
#include <llvm/ADT/SmallVector.h>

#include <cstdint>
#include <optional>
#include <vector>

// Where the data of a command goes in a buffer on the chip, which is counted in units of so many
// bytes.

namespace quiren::zuna {

// Units [begin, end).
struct UnitRange {
  uint32_t size() const { return end - begin; }
  bool operator==(const UnitRange&) const = default;

  uint32_t begin = 0;
  uint32_t end = 0;
};

struct MemoryRequest {
  uint32_t size = 0;
  uint32_t alignment = 1;             // of the size, which is rounded up
  std::optional<uint8_t> group = {};  // no two groups use the same region
};
using MemoryRequests = std::vector<MemoryRequest>;

// A buffer consists of regions, each of which begins where the one before it ends.
struct MemoryRegion {
  uint64_t GetCapacity() const { return uint64_t{free.size()} * unitSize; }
  bool IsFree() const { return free.size() == units; }

  uint32_t units = 0;
  uint32_t unitSize = 0;              // in bytes
  UnitRange free;                     // up to the end of the region
  std::optional<uint8_t> group = {};  // whom the rest is kept for
};

// A place for each request, or nothing when one doesn't fit. The largest group chooses first.
std::optional<llvm::SmallVector<UnitRange, 8>> AllocateRequests(
    llvm::ArrayRef<MemoryRegion> regions, llvm::ArrayRef<MemoryRequest> requests);

}  // namespace quiren::zuna
