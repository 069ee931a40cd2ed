#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>

#include "host/soc/Soc.h"

namespace quiren::host::edma {

// The bytes that a descriptor reads or writes, and their order: `z` planes of `y` rows of `x`
// bytes. The distances lead from the start of a row or plane to that of the next one, in bytes, and
// may be negative.
struct Walk {
  uint32_t address = 0;
  uint32_t x = 0, y = 0, z = 0;
  int64_t rowDistance = 0, planeDistance = 0;
  // Whether `address` is an offset in the memory that only the copy engine has (see Mover).
  bool isInOwnMemory = false;
};

// Throws the reason why a descriptor can't be executed. The simulator logs it, and the run fails.
[[noreturn]] void Refuse(const std::string& reason);

// Goes through the bytes of a Walk, whose rows and planes can have gaps between them. Reads or
// writes the bytes as if there were no gaps.
class Stream {
 public:
  Stream() = default;
  // Refuses a walk that is empty or leaves the memory, so that the other functions needn't check
  // that.
  Stream(const Walk& walk, const soc::Memory& memory, std::span<uint8_t> ownMemory);

  uint64_t GetSize() const { return axes_[0].count * axes_[1].count * axes_[2].count; }
  // Returns the memory from the lowest byte of the walk to its highest, gaps included.
  std::span<uint8_t> GetMemory() const { return memory_; }

  // Returns where the next byte lies.
  uint8_t* GetPosition() const {
    return first_ + (at_[2] * axes_[2].distance + at_[1] * axes_[1].distance +
                     static_cast<ptrdiff_t>(at_[0]));
  }
  // Returns how many bytes follow without a gap, from the next byte on.
  size_t CountContiguousBytes() const { return axes_[0].count - at_[0]; }

  // Skip, Read and Write move the position on by `size` bytes. Skip can't go over a gap, so its
  // `size` must be at most CountContiguousBytes().
  void Skip(size_t size);
  void Read(uint8_t* to, size_t size);
  void Write(const uint8_t* from, size_t size);

 private:
  struct Axis {
    uint64_t count = 1;
    ptrdiff_t distance = 0;
  };

  // Moves the position to the start of the row that is `rows` rows after the current one. At most,
  // this can be the first row of the next plane.
  void SkipRows(size_t rows);
  // Goes over the next `size` bytes in pieces. For each piece, calls f(start, rowSize, rows): the
  // piece has `rows` rows of `rowSize` bytes, and its first row begins at `start`. A piece consists
  // of whole rows, or is a part of a single row.
  template <class F>
  void ForEachPart(size_t size, F f);

  // Normally, axes_[0] is for the bytes of a row, axes_[1] for the rows, and axes_[2] for the
  // planes. But axes are merged where possible: 10 rows of 100 bytes without gaps between them
  // become one row of 1000 bytes, and 2 planes of 10 rows become one plane of 20 rows if all rows
  // are equally far apart. If each plane has only one row after that, axes_[1] is for the planes.
  Axis axes_[3];
  ptrdiff_t at_[3] = {};      // the position along each axis
  uint8_t* first_ = nullptr;  // the first byte of the walk
  std::span<uint8_t> memory_;
};

}  // namespace quiren::host::edma
