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
// reads it. To protect a tensor that is read, first tries to add a signal, for which the core that
// would overwrite it waits.
void RemapDefault(const CommandStream& stream, Partition& partition, dla::MemoryMap& map);

// Gives each temporary tensor that a command writes a new place, one command after the other: in L1
// if possible, or in a buffer in which no other tensor is still in use.
void RemapBitmap(const CommandStream& stream, const Partition& partition, dla::MemoryMap& map);

// Lets the compiler's allocator place all temporary tensors: first in L1, then in the map's other
// temporary buffers, and the rest in a new buffer. Call InsertRendezvous before, so that more
// tensors can share memory.
void RemapIntervalColoring(const CommandStream& stream, const Partition& partition,
                           const ci::TensorTransferMap& transfers, dla::MemoryMap& map);
// Puts all temporary tensors into new buffers. The compiler calls this function, and the runtime
// the one above, which uses the old buffers. `options` say how large L1 is, among other things.
void RemapIntervalColoring(const CommandStream& stream, const Partition& partition,
                           const ci::TensorTransferMap& transfers, const CompilerOptions& options,
                           dla::MemoryMap& map);

// Where the code of a core uses a tensor.
struct ObjectUse {
  static constexpr uint32_t kNever = ~0u;

  uint32_t firstWrite = kNever;  // a place
  uint32_t end = 0;              // the place behind the last use; 0 if there is none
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
