#pragma once

#include "host/zuna3/Layouts.h"

namespace quiren::host::zuna3 {

// The bytes in memory that a load or a store touches. Other tensors can lie between them.
class MemoryRegion {
 public:
  // Takes the bytes of a tensor. Throws an exception unless all of them are in one block of memory.
  template <class Field>
  explicit MemoryRegion(const TensorPlace<Field>& place)
      : MemoryRegion(place.address, place.layout, place.type.GetSize()) {}
  // Takes the first `size` bytes behind an address, without gaps.
  MemoryRegion(const zuna::Address& address, uint64_t size);

  // Return the address of the first byte, and the one behind the last byte. They are addresses of
  // this process, not of the device.
  int64_t GetBegin() const { return range_.begin; }
  int64_t GetEnd() const { return range_.end; }

  // Returns whether the regions have a byte in common.
  bool Overlaps(const MemoryRegion& other) const { return Overlap(bytes_, other.bytes_); }

 private:
  MemoryRegion(const zuna::Address& address, const zuna::TensorMemory& layout,
               uint32_t elementSize);

  zuna::TensorMemory bytes_;  // all numbers count bytes, from address 0 of this process on
  zuna::MemoryRange range_;   // the part of memory that `bytes_` spans
};

}  // namespace quiren::host::zuna3
