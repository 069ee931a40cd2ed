#pragma once

#include <string_view>

#include "host/zuna/Tensor.h"

namespace quiren::host::zuna {

// The address in a field of a command.
class Address {
 public:
  virtual ~Address() = default;
  // Returns the `size` bytes that begin `offset` bytes behind the address. Refuses the address
  // unless all of them are in one block of memory.
  virtual uint8_t* GetBytes(int64_t offset, uint64_t size) const = 0;
  // Throws an error that names the field, its value, and the reason `why`.
  [[noreturn]] virtual void Refuse(std::string_view why) const = 0;
};

// How the elements of a tensor lie in memory, relative to an Address. All numbers count elements,
// not bytes. The channels of a pixel lie side by side.
struct TensorMemory {
  int64_t offset = 0;  // from the address to the first element
  // From one batch, row or column to the next. They may be negative.
  int64_t batchPitch = 0, rowPitch = 0, columnPitch = 0;
  Extents extents;

  Tensor Read(const Address& address, Type type) const;
  void Write(const Address& address, const Tensor& tensor) const;
};

}  // namespace quiren::host::zuna
