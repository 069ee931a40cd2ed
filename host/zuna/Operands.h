// Tells which tensors a command of ZUNA 1.5 to 2.1 reads and writes, and where they lie in memory.
#pragma once

#include "host/zuna/Command.h"

namespace quiren::host::zuna {

// Return the extents of the tensor that the command reads, and of its result. Channels that the
// command skips when it reads its input aren't included.
Extents GetInputExtents(const Command& command);
Extents GetOutputExtents(const Command& command);

// The size of an element in bytes at three points of a command. If the command has no convolution,
// `convolved` is the same as `input`. If it has neither an element-wise operation nor an
// activation, `result` is the same as `convolved`.
struct ElementSizes {
  uint32_t input;
  uint32_t convolved;  // in the result of the convolution
  uint32_t result;     // in the result of the command
};
ElementSizes GetElementSizes(const Command& command);

// Returns whether an element-wise function combines two tensors, as kAdd does. All other functions
// have a single operand, such as kAbs, or take numbers from tables, such as kAddTable.
bool CombinesTensors(zuna1::Function function);

// The values of the field `broadcast`. If a function combines two tensors, the field tells whether
// the second tensor is as large as the first one, or has a single pixel that is used for all.
enum Broadcast : int64_t { kWholeTensor = 0, kOnePixel = 2 };

// Returns the field with the address of the second tensor of an element-wise function, unless this
// tensor has a single pixel: its address is always in the field factorsAddress.
Field GetSecondAddress(const Command& command);

// Return where a tensor lies, relative to the address that the command holds for it: the input, the
// second tensor of an element-wise function, and the result. `extents` are the extents of the
// second tensor, or those of the result before the command reshapes it.
TensorMemory GetInputMemory(const Command& command);
TensorMemory GetSecondMemory(const Command& command, const Extents& extents);
TensorMemory GetOutputMemory(const Command& command, const Extents& extents);

// A tensor in memory that a command reads or writes.
struct MemoryAccess {
  Field address;  // the field with the tensor's address
  bool writes;    // whether the command writes the tensor
  // Where the tensor lies, in bytes. Its offset is the device address of the first element.
  TensorMemory memory;
};

// Returns the tensors in memory that a command reads or writes. The tensor that it writes comes
// last. Tables of constants are left out, because no command writes them. A filter can be the
// result of another command, so it is included, but only with its first byte. `isSecond` tells
// whether the command is the second one of a group, which doesn't read its input from memory.
std::vector<MemoryAccess> GetAccesses(const Command& command, bool isSecond);

}  // namespace quiren::host::zuna
