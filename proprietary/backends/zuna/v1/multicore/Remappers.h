#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <vector>

#include "proprietary/backends/zuna/v1/ci/passes/CommandPasses.h"
#include "proprietary/backends/zuna/v1/multicore/Partition.h"

// On one core, tensors that are never in use at the same time may share memory. On two cores they
// may be in use at the same time. The remappers give tensors other places in the memory map, so
// that no core overwrites what the other one still needs.

namespace quiren::zuna::V1_X::multicore {

// Moves a tensor to another buffer only if one core may overwrite it while the other core writes or
// reads it. If the other core reads the tensor, first tries to leave it where it is: the core that
// reads it then sends a signal when it has finished, and the core that overwrites it waits for this
// signal.
void RemapDefault(const CommandStream& stream, Partition& partition, dla::MemoryMap& map);

// Goes through the commands of each core, and moves the temporary tensors that they write. Each
// tensor goes to L1 if possible, or else to a buffer in which no other tensor is still in use.
void RemapBitmap(const CommandStream& stream, const Partition& partition, dla::MemoryMap& map);

// Lets the compiler's allocator place all temporary tensors in the buffers that `map` has: first in
// L1, then in ordinary memory. Tensors that don't fit there go to a new buffer. The runtime calls
// InsertRendezvous and then this function. InsertRendezvous lets more tensors share memory.
void RemapIntervalColoring(const CommandStream& stream, const Partition& partition,
                           const ci::TensorTransferMap& transfers, dla::MemoryMap& map);
// Adds new buffers to `map`, and lets the compiler's allocator place all temporary tensors in them.
// `options` say how large L1 is, among other things. The compiler calls InsertRendezvous and then
// this function. InsertRendezvous lets more tensors share memory.
void RemapIntervalColoring(const CommandStream& stream, const Partition& partition,
                           const ci::TensorTransferMap& transfers, const CompilerOptions& options,
                           dla::MemoryMap& map);

// Which commands of a core use a tensor. Commands are given by their positions in the core's code.
struct ObjectUse {
  static constexpr uint32_t kNever = ~0u;

  uint32_t firstWrite = kNever;  // the first command that writes the tensor
  uint32_t end = 0;              // the position behind the last command that uses it; 0 if none
};
// Returns the uses of each object of the memory map, by core.
std::vector<std::array<ObjectUse, 2>> FindUses(const CommandStream& stream,
                                               const Partition& partition, size_t objects);

inline bool IsTemporary(const dla::MemoryMap& map, uint32_t object) {
  const size_t buffer = map.mObjectMap[object].bufferIdx;
  return map.mBufferMap[buffer].bufferType == dla::BufferType::kTemporary;
}

// Returns whether some bytes belong to both objects.
bool ShareMemory(const dla::MemoryObject& a, const dla::MemoryObject& b);

// Buffers are given by their positions in the memory map.

// Returns the buffers for temporary tensors that lie in ordinary memory, not in L1.
std::vector<size_t> FindTemporaryBuffers(const dla::MemoryMap& map);
// Adds a buffer for temporary tensors, in ordinary memory.
size_t AddTemporaryBuffer(dla::MemoryMap& map, uint64_t size);
std::optional<size_t> FindLargestL1Buffer(const dla::MemoryMap& map);

}  // namespace quiren::zuna::V1_X::multicore
