#pragma once

#include <llvm/ADT/SmallVector.h>

#include "qir/serialization/MemoryMap.h"
#include "quiren/proprietary/qvm/Program.h"

namespace quiren::platforms::qvm {

// What an operand slot stands for. Addresses are looked up afresh for each node: those in the slots
// come from a file.
struct Operand {
  // Of the shape that it has in this inference.
  uint64_t GetByteSize() const;
  // Up to four extents as N, H, W, C, more as they are.
  qir::Dimensions GetRelayoutDims() const;

  const dla::MemoryObject* object;
  uint8_t* data;
  uint64_t capacity;  // from its data to the end of the buffer
};

struct Operands {
  llvm::SmallVector<Operand, 4> inputs;
  llvm::SmallVector<Operand, 2> outputs;
};

// Whether the node has the operands that it needs, each as large as it takes it to be.
bool HaveRoom(const Node& node, const Operands& operands);

}  // namespace quiren::platforms::qvm
