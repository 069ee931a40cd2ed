#pragma once

#include <string_view>

#include "host/zuna/Tensor.h"

namespace quiren::host::zuna {

// An address that a command holds. ZUNA 3.0 has other commands than earlier versions, so there is a
// subclass for each of the two kinds of commands.
class Address {
 public:
  virtual ~Address() = default;
  // Returns the `size` bytes that begin `offset` bytes behind the address. Refuses the address
  // unless all of them are in one block of memory.
  virtual uint8_t* GetBytes(int64_t offset, uint64_t size) const = 0;
  // Throws an error that names the field, its value, and the reason `why`.
  [[noreturn]] virtual void Refuse(std::string_view why) const = 0;
};

// Tells where the elements of a tensor lie in memory, relative to an Address, and reads or writes
// them. All numbers count elements, not bytes. The channels of a pixel lie side by side.
struct TensorMemory {
  int64_t offset = 0;  // from the address to the first element
  // The distances from one batch, row or column to the next. They may be negative.
  int64_t batchPitch = 0, rowPitch = 0, columnPitch = 0;
  Extents extents;

  Tensor Read(const Address& address, Type type) const;
  void Write(const Address& address, const Tensor& tensor) const;
  // Returns the same place with all numbers in bytes. `elementSize` is the size of an element.
  TensorMemory ToBytes(uint32_t elementSize) const;
  bool operator==(const TensorMemory&) const = default;
};

// A part of memory, from `begin` to before `end`. Both count elements from an address on.
struct MemoryRange {
  int64_t begin, end;
};

// Returns the part of memory that a tensor spans. With a negative pitch, it can begin before the
// tensor's first element: if the row pitch is -10, row 1 lies 10 elements before row 0.
MemoryRange GetSpannedRange(const TensorMemory& memory);

// Returns whether two tensors have an element in common. Both must be relative to the same address.
bool Overlap(const TensorMemory& a, const TensorMemory& b);

}  // namespace quiren::host::zuna
