#include "proprietary/backends/zuna/v1/multicore/Remappers.h"

#include <algorithm>

namespace quiren::zuna::V1_X::multicore {

std::vector<std::array<ObjectUse, 2>> FindUses(const CommandStream& stream,
                                               const Partition& partition, size_t objects) {
  std::vector<std::array<ObjectUse, 2>> uses(objects);
  for (uint32_t core = 0; core < 2; ++core) {
    for (uint32_t place = 0; place < partition[core].size(); ++place) {
      const Accesses& accesses = stream.accesses[partition[core].commands[place]];
      for (const uint32_t object : accesses.reads) uses[object][core].end = place + 1;
      for (const uint32_t object : accesses.writes) {
        ObjectUse& use = uses[object][core];
        use.firstWrite = std::min(use.firstWrite, place);
        use.end = place + 1;
      }
    }
  }
  return uses;
}

bool ShareMemory(const dla::MemoryObject& a, const dla::MemoryObject& b) {
  return a.bufferIdx == b.bufferIdx && a.offsetInBuffer < b.offsetInBuffer + b.objSize &&
         b.offsetInBuffer < a.offsetInBuffer + a.objSize;
}

std::vector<size_t> FindTemporaryBuffers(const dla::MemoryMap& map) {
  std::vector<size_t> found;
  for (size_t i = 0; i < map.mBufferMap.size(); ++i) {
    const dla::BufferRecord& buffer = map.mBufferMap[i];
    if (buffer.bufferType == dla::BufferType::kTemporary &&
        buffer.memoryAffinity == dla::MemoryAffinity::kDram) {
      found.push_back(i);
    }
  }
  return found;
}

size_t AddTemporaryBuffer(dla::MemoryMap& map, uint64_t size) {
  map.AddBuffer(size, dla::BufferType::kTemporary, dla::MemoryAffinity::kDram,
                dla::AddressGroup::kNone, dla::kNoHandle);
  return map.mBufferMap.size() - 1;
}

std::optional<size_t> FindLargestL1Buffer(const dla::MemoryMap& map) {
  std::optional<size_t> largest;
  for (size_t i = 0; i < map.mBufferMap.size(); ++i) {
    const dla::BufferRecord& buffer = map.mBufferMap[i];
    if (buffer.memoryAffinity != dla::MemoryAffinity::kL1) continue;
    if (!largest || buffer.targetSize > map.mBufferMap[*largest].targetSize) largest = i;
  }
  return largest;
}

}  // namespace quiren::zuna::V1_X::multicore
