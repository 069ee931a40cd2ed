// Tells which tensors a command of ZUNA 1.5 to 2.1 reads and writes, and where they lie in memory.
#pragma once

#include "host/zuna/Command.h"

namespace quiren::host::zuna {

// Return the extents of the tensor that the command reads, without the channels that it skips, and
// those of its result.
Extents GetInputExtents(const Command& command);
Extents GetOutputExtents(const Command& command);

// The size of an element in bytes: in the input, behind the convolution, and in the result. Without
// a stage that changes the type, the sizes before and behind it are the same.
struct ElementSizes {
  uint32_t input, convolved, result;
};
ElementSizes GetElementSizes(const Command& command);

// Returns whether an element-wise function can combine two tensors. All other functions have a
// single operand, or combine a tensor with tables that have a number for each channel.
bool CombinesTensors(zuna1::Function function);

// The values of the field `broadcast`. For functions that combine two tensors, it tells whether the
// second one is as large as the first one, or has only one pixel.
enum Broadcast : int64_t { kWholeTensor = 0, kOnePixel = 2 };

// Returns the field with the address of a second operand that is a whole tensor.
Field GetSecondAddress(const Command& command);

// Return where tensors lie, relative to their addresses. `extents` are those of the second operand,
// or of the result before the command reshapes it.
TensorMemory GetInputMemory(const Command& command);
TensorMemory GetSecondMemory(const Command& command, const Extents& extents);
TensorMemory GetOutputMemory(const Command& command, const Extents& extents);

// A tensor that a command reads or writes in memory.
struct MemoryAccess {
  Field address;  // the field with the tensor's address
  bool writes;
  TensorMemory memory;  // where the tensor lies. All numbers count bytes, from device address 0 on.
};

// Returns the tensors that a command reads or writes in memory, without tables of constants. Of a
// filter, which another command may have computed, it only returns the first byte. `isSecond` tells
// whether the command is the second one of a group, which doesn't read its input from memory.
std::vector<MemoryAccess> GetAccesses(const Command& command, bool isSecond);

}  // namespace quiren::host::zuna
