#pragma once

#include <span>
#include <vector>

#include "host/edma/Format.h"
#include "host/edma/Stream.h"

namespace quiren::host::edma {

// Copies and converts bytes for the descriptors of one job. Sources and destinations lie in the
// chip's memory, or in a small memory of the copy engine. There, a descriptor can leave something
// for the next one.
//
// Refuses a source or destination that reaches beyond its memory, and a source that doesn't fill
// its destination exactly. Also refuses to write more than 4 GB for a job, which is as much as
// there are addresses. Otherwise a damaged command could keep the simulator busy almost without
// end.
class Mover {
 public:
  explicit Mover(const soc::Memory& memory) : memory_(memory), ownMemory_(kOwnMemory) {}

  // Converts one or two sources to one or two destinations. `format` tells how many there are.
  void Move(const Format& format, const Walk (&from)[2], const Walk (&to)[2]);
  // Fills a destination by repeating the four bytes of `pattern`.
  void Fill(uint32_t pattern, const Walk& to);

 private:
  // The size of the copy engine's own memory. Images are rotated through it tile by tile, and the
  // largest tile has 64 x 64 pixels of 4 bytes.
  static constexpr size_t kOwnMemory = 64 * 64 * 4;

  Stream Open(const Walk& walk) { return Stream(walk, memory_, ownMemory_); }
  // Returns a stream that writes to the bytes of `walk`. Refuses a walk that has more bytes than
  // the memory that it covers: for example, 4 rows of 100 bytes that begin 50 bytes apart have 400
  // bytes, but cover only 250. Also refuses a walk if the job would write more than 4 GB in all.
  Stream OpenDestination(const Walk& walk);

  soc::Memory memory_;
  std::vector<uint8_t> ownMemory_;
  uint64_t movedBytes_ = 0;
};

}  // namespace quiren::host::edma
