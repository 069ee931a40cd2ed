#pragma once

#include <cstdint>
#include <optional>
#include <vector>

namespace quiren::compiler::graphite {

// Estimates which results can stay on the chip until they have been read: in L1, or else in L2.
// This is for cost models, which only need to know whether there is room. So it counts bytes, and
// gives out no addresses.
class MemoryPlanner {
 public:
  // Sizes are in bytes, and are rounded down to multiples of 1024.
  MemoryPlanner(uint32_t l1Size, uint32_t l2Size);

  // The memory on the chip that is reserved for a result.
  struct Chunk {
    uint8_t region;  // 0 in L1, 1 in L2
    uint32_t index;  // in the region's list `pieces`
  };

  // Frees everything.
  void Reset();
  // Reserves at least `size` bytes for a result, until FreeOnce has been called `readers` times.
  // Returns std::nullopt if there is no room.
  std::optional<Chunk> Allocate(uint64_t size, uint32_t readers);
  // Counts one reader less for the result in `chunk`. After the last one, its memory is free.
  void FreeOnce(Chunk chunk);

 private:
  struct Region {
    // A part of the region, which belongs to one result at a time.
    struct Piece {
      uint32_t size;
      uint32_t readers;  // that haven't read the result yet; 0 if the piece is free
    };
    uint32_t capacity = 0;
    uint32_t free = 0;  // bytes that belong to no piece
    std::vector<Piece> pieces = {};

    // Reserves a piece for a result, and returns its index in `pieces`, or std::nullopt if there is
    // no room. Reuses a free piece if one is large enough or can grow. Otherwise adds a piece, but
    // it may not take the last free byte: the estimates of the cost models depend on this rule.
    std::optional<uint32_t> Allocate(uint32_t size, uint32_t readers);
  };
  Region regions_[2];  // L1, L2
};

}  // namespace quiren::compiler::graphite
