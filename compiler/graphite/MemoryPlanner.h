#pragma once

#include <cstdint>
#include <optional>
#include <vector>

namespace quiren::compiler::graphite {

// Guesses which results can stay on the chip until they have been read: in L1, or else in L2. Gives
// out no addresses.
class MemoryPlanner {
 public:
  // In bytes; only whole KiB count.
  MemoryPlanner(uint32_t l1Size, uint32_t l2Size);

  struct Chunk {
    uint8_t region;
    uint32_t index;
  };

  void Reset();
  // For a result that is read so many times. Nothing when there is no room.
  std::optional<Chunk> Allocate(uint64_t size, uint32_t readers);
  // One reader is done.
  void FreeOnce(Chunk chunk);

 private:
  struct Region {
    struct Piece {
      uint32_t size, readers;
    };
    uint32_t capacity = 0, free = 0;
    std::vector<Piece> pieces = {};

    std::optional<uint32_t> Allocate(uint32_t size, uint32_t readers);
  };
  Region regions_[2];
};

}  // namespace quiren::compiler::graphite
