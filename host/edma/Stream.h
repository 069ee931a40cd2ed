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

// Reads or writes the bytes of a walk as if there were no gaps between them.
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

  // Moves the position by `rows` rows, to the start of a row. That may lead at most to the end of
  // the plane.
  void SkipRows(size_t rows);
  // Goes over the next `size` bytes. For each piece of them, calls f(start of the piece, its bytes
  // in each row, number of rows). A piece is a number of whole rows, or a part of a single row.
  template <class F>
  void ForEachPart(size_t size, F f);

  // Normally the bytes of a row, the rows, and the planes. Rows or planes that continue the axis
  // before them are merged with it, so that a walk without gaps is one long row. The planes can
  // also be axes_[1], for example if each has only one row.
  Axis axes_[3];
  ptrdiff_t at_[3] = {};      // the position along each axis
  uint8_t* first_ = nullptr;  // the first byte of the walk
  std::span<uint8_t> memory_;
};

}  // namespace quiren::host::edma
