#include "runtime/MemoryManager.h"

#include "qir/serialization/MemoryMap.h"

namespace quiren {

uint64_t MemoryManager::Allocate(const dla::BufferRecord& buffer,
                                 const dla::CompiledResult* owner) {
  return Allocate(buffer.targetSize, buffer.bufferType, buffer.memoryAffinity, owner);
}

}  // namespace quiren
