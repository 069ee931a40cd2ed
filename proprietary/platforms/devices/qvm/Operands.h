#pragma once

#include <llvm/ADT/SmallVector.h>

#include "qir/serialization/MemoryMap.h"
#include "quiren/proprietary/qvm/Program.h"

namespace quiren::platforms::qvm {

// The tensor that an operand slot of a node refers to. Its address is looked up each time the node
// runs. The slot has one, too, but that comes from a file and could lead anywhere.
struct Operand {
  // Returns the bytes that the tensor takes in the current inference.
  uint64_t GetByteSize() const;
  // Returns the tensor's dimensions in the current inference: N, H, W, C if there are up to four.
  qir::Dimensions GetRelayoutDims() const;

  const dla::MemoryObject* object;
  uint8_t* data;
  uint64_t capacity;  // the bytes from `data` to the end of the buffer
};

struct Operands {
  llvm::SmallVector<Operand, 4> inputs;
  llvm::SmallVector<Operand, 2> outputs;
};

// Returns whether the node has enough operands, and whether each buffer has room for what the node
// reads or writes there. Programs come from files, so this has to be checked before they run.
bool HaveRoom(const Node& node, const Operands& operands);

}  // namespace quiren::platforms::qvm
