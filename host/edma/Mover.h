#pragma once

#include <span>
#include <vector>

#include "host/edma/Format.h"
#include "host/edma/Stream.h"

namespace quiren::host::edma {

// Moves bytes of the shared memory, and of the engine's own, which holds what one descriptor leaves
// for the next. Refuses what leaves memory or doesn't fill its destination exactly, and to move
// more bytes, all in all, than there are addresses: that would only be work without end.
class Mover {
 public:
  explicit Mover(const soc::Memory& memory) : memory_(memory), ownMemory_(kOwnMemory) {}

  // As many sources and destinations as the format has.
  void Move(const Format& format, const Walk (&from)[2], const Walk (&to)[2]);
  // With the four bytes of the pattern, over and over.
  void Fill(uint32_t pattern, const Walk& to);

 private:
  static constexpr size_t kOwnMemory = 64 * 64 * 4;  // the largest tile of a picture that turns

  Stream Open(const Walk& walk) { return Stream(walk, memory_, ownMemory_); }
  Stream OpenDestination(const Walk& walk);

  soc::Memory memory_;
  std::vector<uint8_t> ownMemory_;
  uint64_t moved_ = 0;
};

}  // namespace quiren::host::edma
