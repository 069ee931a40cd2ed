#include "proprietary/backends/zuna/v1/multicore/Remappers.h"

namespace quiren::zuna::V1_X::multicore {

// Returns for each tensor where the code of each core first writes it, and where its last use ends.
std::vector<std::array<ObjectUse, 2>> FindUses(const CommandStream& stream,
                                               const Partition& partition, size_t tensorCount) {
  std::vector<std::array<ObjectUse, 2>> uses(tensorCount);
  for (uint32_t core = 0; core < 2; ++core) {
    const std::vector<uint32_t>& commands = partition[core].commands;
    for (uint32_t i = 0; i < commands.size(); ++i) {
      const Accesses& accesses = stream.accesses[commands[i]];
      for (const uint32_t tensor : accesses.reads) uses[tensor][core].end = i + 1;
      for (const uint32_t tensor : accesses.writes) {
        ObjectUse& use = uses[tensor][core];
        use.end = i + 1;
        if (use.firstWrite == ObjectUse::kNever) use.firstWrite = i;
      }
    }
  }
  return uses;
}

// Returns whether some bytes belong to both objects.
bool ShareMemory(const dla::MemoryObject& a, const dla::MemoryObject& b) {
  return a.bufferIdx == b.bufferIdx && a.offsetInBuffer < b.offsetInBuffer + b.objSize &&
         b.offsetInBuffer < a.offsetInBuffer + a.objSize;
}

// Returns the buffers for temporary tensors that lie in ordinary memory, not in L1, as positions in
// the memory map.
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

// Returns the position of the largest buffer in L1, the fast memory on the chip, or std::nullopt if
// there is none.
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
