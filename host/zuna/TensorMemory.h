#pragma once

#include <string_view>

#include "host/zuna/Tensor.h"

namespace quiren::host::zuna {

// The address in a command's field.
class Address {
 public:
  virtual ~Address() = default;
  // `size` bytes, `offset` bytes behind it.
  virtual uint8_t* GetBytes(int64_t offset, uint64_t size) const = 0;
  [[noreturn]] virtual void Refuse(std::string_view why) const = 0;
};

// How a tensor lies in memory. Pitches count elements and may be negative; the channels of a pixel
// lie side by side.
struct TensorMemory {
  int64_t offset = 0;  // of the first element, from the address
  int64_t batchPitch = 0, rowPitch = 0, columnPitch = 0;
  Extents extents;

  Tensor Read(const Address& address, Type type) const;
  void Write(const Address& address, const Tensor& tensor) const;
};

}  // namespace quiren::host::zuna
