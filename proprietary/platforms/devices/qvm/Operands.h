#pragma once

#include <llvm/ADT/SmallVector.h>

#include "qir/serialization/MemoryMap.h"
#include "quiren/proprietary/qvm/Program.h"

namespace quiren::platforms::qvm {

// An input or output tensor of a node in a QVM program. Its address is looked up each time the node
// runs. The address in the program isn't used: in a damaged file, it could lead anywhere.
struct Operand {
  // Returns the tensor's size in bytes in the current inference, without padding. Returns ~0 if the
  // size isn't known or doesn't fit into 64 bits.
  uint64_t GetByteSize() const;
  // Returns the tensor's dimensions in the current inference. If there are fewer than four, others
  // with the extent 1 are added, so that they are N, H, W, C.
  qir::Dimensions GetRelayoutDims() const;

  const dla::MemoryObject* object;
  uint8_t* data;
  uint64_t capacity;  // the bytes from `data` to the end of the buffer
};

struct Operands {
  llvm::SmallVector<Operand, 4> inputs;
  llvm::SmallVector<Operand, 2> outputs;
};

// Returns whether `node` has enough operands, and whether their buffers have room for everything
// that it reads or writes. Programs can come from damaged files, so this is checked before they
// run.
bool HaveRoom(const Node& node, const Operands& operands);

}  // namespace quiren::platforms::qvm
