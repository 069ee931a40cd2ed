#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>

#include "host/soc/Soc.h"

namespace quiren::host::edma {

// How a descriptor goes through memory: `z` planes of `y` rows of `x` bytes. The distances lead
// from the start of a row or plane to the next one, in bytes, and may be negative.
struct Walk {
  uint32_t address = 0;
  uint32_t x = 0, y = 0, z = 0;
  int64_t rowDistance = 0, planeDistance = 0;
  // Whether `address` is an offset in the memory that only the copy engine has (see Mover).
  bool isInOwnMemory = false;
};

// Throws the reason why a descriptor can't be executed. The engine logs it.
[[noreturn]] void Refuse(const std::string& reason);

// Reads or writes the bytes of a walk as if they lay one behind the other.
class Stream {
 public:
  Stream() = default;
  // Refuses a walk that leaves the memory. After that, the memory of the walk needs no more checks.
  Stream(const Walk& walk, const soc::Memory& memory, std::span<uint8_t> ownMemory);

  uint64_t GetSize() const { return axes_[0].count * axes_[1].count * axes_[2].count; }
  // Returns the memory from the lowest byte of the walk to its highest, gaps included.
  std::span<uint8_t> GetMemory() const { return memory_; }

  // Returns where the next byte lies.
  uint8_t* GetPosition() const {
    return first_ + (at_[2] * axes_[2].distance + at_[1] * axes_[1].distance +
                     static_cast<ptrdiff_t>(at_[0]));
  }
  // Returns how many bytes follow there without a gap.
  size_t CountContiguousBytes() const { return axes_[0].count - at_[0]; }

  // Each of these moves the position on by `size` bytes. Skip can't go over a gap: `size` may be at
  // most CountContiguousBytes().
  void Skip(size_t size);
  void Read(uint8_t* to, size_t size);
  void Write(const uint8_t* from, size_t size);

 private:
  struct Axis {
    uint64_t count = 1;
    ptrdiff_t distance = 0;
  };

  // Moves the position to the start of a row: the next one, or `rows` rows further on.
  void SkipRows(size_t rows);
  // Calls f(position, bytes of a row, number of rows) until the next `size` bytes are covered. A
  // part of a row counts as one row.
  template <class F>
  void ForEachPart(size_t size, F f);

  // The bytes of a row, the rows and the planes. Axes without a gap between them are merged, so
  // that a walk without gaps is one long row.
  Axis axes_[3];
  ptrdiff_t at_[3] = {};      // the position along each axis
  uint8_t* first_ = nullptr;  // the first byte of the walk
  std::span<uint8_t> memory_;
};

}  // namespace quiren::host::edma
