#pragma once

#include <array>

#include "host/zuna3/Layouts.h"

namespace quiren::host::zuna3 {

// The bytes in memory that a load or a store touches. They are runs of equal length, such as the
// channels of pixels, and other tensors can lie between them.
class MemoryRegion {
 public:
  // Takes the bytes of a tensor. Throws CommandError unless all of them are in one block of memory.
  template <class Field>
  explicit MemoryRegion(const TensorPlace<Field>& place)
      : MemoryRegion(place.address, place.layout, place.type.GetSize()) {}
  // Takes the first `size` bytes behind an address, without gaps.
  MemoryRegion(const zuna::Address& address, uint64_t size);

  // Return the address of the first byte, and the one behind the last byte. They are addresses of
  // this process, not of the device.
  int64_t GetBegin() const { return begin_; }
  int64_t GetEnd() const { return begin_ + spans_[0]; }

  // Returns whether the regions have a byte in common.
  bool Overlaps(const MemoryRegion& other) const;

 private:
  MemoryRegion(const zuna::Address& address, const zuna::TensorMemory& layout, int64_t elementSize);

  // An axis along which the runs lie, such as the rows of an image.
  struct Axis {
    int64_t count = 1;
    int64_t pitch = 0;  // the distance from one element of the axis to the next, in bytes
  };
  class Part;
  static bool Overlap(Part a, Part b, int& steps);

  static constexpr size_t kAxes = 3;
  int64_t begin_;
  // The axis with the largest pitch comes first. Axes with a single element come last, and have a
  // pitch of 0.
  std::array<Axis, kAxes + 1> axes_;
  // spans_[i] is the distance from the first byte to the one behind the last byte for a single
  // element of axis i - 1, or for the whole region if i is 0.
  std::array<int64_t, kAxes + 1> spans_;
};

}  // namespace quiren::host::zuna3
