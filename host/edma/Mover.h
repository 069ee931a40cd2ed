#pragma once

#include <span>
#include <vector>

#include "host/edma/Format.h"
#include "host/edma/Stream.h"

namespace quiren::host::edma {

// Moves and converts bytes, between places in the memory that all accelerators share and in the
// copy engine's own. The latter holds what one descriptor leaves there for the next.
//
// Refuses a walk that leaves its memory, a source that doesn't fill its destination exactly, and
// any more moves once a job has moved 4 GB, as much as there are addresses. Without that limit, a
// damaged command could keep the engine busy almost without end.
class Mover {
 public:
  explicit Mover(const soc::Memory& memory) : memory_(memory), ownMemory_(kOwnMemory) {}

  // Converts sources to destinations. A format with only one of them ignores the second.
  void Move(const Format& format, const Walk (&from)[2], const Walk (&to)[2]);
  // Fills a destination by repeating the four bytes of `pattern`.
  void Fill(uint32_t pattern, const Walk& to);

 private:
  // Images are rotated tile by tile, through this memory. The largest tile has 64 x 64 pixels of 4
  // bytes.
  static constexpr size_t kOwnMemory = 64 * 64 * 4;

  Stream Open(const Walk& walk) { return Stream(walk, memory_, ownMemory_); }
  // Also refuses rows that overlap, and counts the bytes towards the limit above.
  Stream OpenDestination(const Walk& walk);

  soc::Memory memory_;
  std::vector<uint8_t> ownMemory_;
  uint64_t movedBytes_ = 0;
};

}  // namespace quiren::host::edma
