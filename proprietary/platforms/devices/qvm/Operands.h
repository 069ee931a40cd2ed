#pragma once

#include <llvm/ADT/SmallVector.h>

#include "qir/serialization/MemoryMap.h"
#include "quiren/proprietary/qvm/Program.h"

namespace quiren::platforms::qvm {

// An input or output tensor of a node in a QVM program. Its address is looked up each time the node
// runs. The program has an address for it, too, but in a damaged file that could lead anywhere.
struct Operand {
  // Returns the size of the tensor in the current inference.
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
// that it reads or writes. Programs come from files, which could be damaged, so this is checked
// before they run.
bool HaveRoom(const Node& node, const Operands& operands);

}  // namespace quiren::platforms::qvm
