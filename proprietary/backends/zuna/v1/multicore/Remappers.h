#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <vector>

#include "proprietary/backends/zuna/v1/ci/passes/CommandPasses.h"
#include "proprietary/backends/zuna/v1/multicore/Partition.h"

// Tensors that are never in use at the same time on one core may share memory. On two cores they
// may be: these give them other places in the memory map.

namespace quiren::zuna::V1_X::multicore {

// Tensors that are in the way move to memory of their own, unless one more signal helps.
void RemapDefault(const CommandStream& stream, Partition& partition, dla::MemoryMap& map);

// Walks through the code of each core, and gives each tensor a new place where it is written first.
void RemapBitmap(const CommandStream& stream, const Partition& partition, dla::MemoryMap& map);

// Cores that would run far apart meet now and then. With the order that this gives, the compiler's
// allocator places all tensors: in L1, then in the other buffers that are there, and the rest in a
// new one.
void RemapIntervalColoring(const CommandStream& stream, Partition& partition,
                           const ci::TensorTransferMap& transfers, dla::MemoryMap& map);
// The same while compiling: all buffers are new, and L1 is as large as the options say.
void RemapIntervalColoring(const CommandStream& stream, Partition& partition,
                           const ci::TensorTransferMap& transfers, const CompilerOptions& options,
                           dla::MemoryMap& map);

// What one core does with an object.
struct ObjectUse {
  static constexpr uint32_t kNever = ~0u;

  uint32_t firstWrite = kNever;
  uint32_t end = 0;  // behind the last use
};
// By object, then by core.
std::vector<std::array<ObjectUse, 2>> FindUses(const CommandStream& stream,
                                               const Partition& partition, size_t objects);

inline bool IsTemporary(const dla::MemoryMap& map, uint32_t object) {
  const size_t buffer = map.mObjectMap[object].bufferIdx;
  return map.mBufferMap[buffer].bufferType == dla::BufferType::kTemporary;
}

bool ShareMemory(const dla::MemoryObject& a, const dla::MemoryObject& b);

// By their positions: buffers in ordinary memory, for temporary tensors.
std::vector<size_t> FindTemporaryBuffers(const dla::MemoryMap& map);
size_t AddTemporaryBuffer(dla::MemoryMap& map, uint64_t size);
std::optional<size_t> FindLargestL1Buffer(const dla::MemoryMap& map);

}  // namespace quiren::zuna::V1_X::multicore
