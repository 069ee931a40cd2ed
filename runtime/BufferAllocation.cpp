#include "runtime/BufferAllocation.h"

#include <llvm/Support/MathExtras.h>

#include <algorithm>
#include <map>
#include <vector>

#include "common/Log.h"
#include "common/ParallelFor.h"
#include "qir/serialization/CompiledResult.h"
#include "qir/serialization/ObjectDeclTable.h"
#include "runtime/MemoryManager.h"

namespace quiren {

bool AllocateFrom(MemoryManager& manager, dla::BufferRecord& buffer,
                  const dla::CompiledResult* owner) {
  if (buffer.mapped) return true;
  buffer.handle = manager.Allocate(buffer, owner);
  buffer.mapped = buffer.handle != dla::kNoHandle;
  if (!buffer.mapped) LogError("Fail to allocate buffer with size {}", buffer.targetSize);
  return buffer.mapped;
}

// Allocates the buffers that a compiled result needs as soon as it is loaded.
bool AllocateCompiledResultBuffers(dla::CompiledResult& result, MemoryManager& manager,
                                   MemoryManager* shared) {
  for (dla::BufferRecord& buffer : result.mMemoryMap.mBufferMap) {
    const bool isBoundLater = buffer.bufferType == dla::BufferType::kInput ||
                              buffer.bufferType == dla::BufferType::kOutput;
    if (isBoundLater || buffer.HoldsStaticData()) continue;
    if (!AllocateFrom(manager, buffer, &result)) return false;
  }
  return AllocateStaticBuffers(result.mMemoryMap, manager, shared);
}

// Allocates the buffers of constants and code that have no memory yet. If `shared` isn't nullptr,
// it is the memory manager of another runtime that has already loaded the same constants. `manager`
// then uses the constants of the other runtime. Returns false if one of these steps fails.
bool AllocateStaticBuffers(dla::MemoryMap& map, MemoryManager& manager, MemoryManager* shared) {
  std::vector<uint64_t> constants;
  for (dla::BufferRecord& buffer : map.mBufferMap) {
    if (buffer.mapped || !buffer.HoldsStaticData()) continue;
    if (!AllocateFrom(manager, buffer, nullptr)) return false;
    if (buffer.bufferType == dla::BufferType::kStatic) constants.push_back(buffer.handle);
  }
  return shared ? manager.ShareStaticBuffers(constants, *shared) : manager.FinalizeAllocation();
}

// Allocates the buffers of constants and code, and writes the constants into them, on several
// threads if there is much to write.
bool AllocateAndFillStaticBuffers(const dla::ObjectDeclTable& objects, dla::MemoryMap& map,
                                  MemoryManager& manager) {
  if (!AllocateStaticBuffers(map, manager)) return false;

  struct Constant {
    const dla::ObjectDecl* object;
    uint8_t* memory;
  };
  std::vector<Constant> constants;
  std::vector<uint64_t> bytes;  // the size of each constant, for ParallelFor
  for (const auto& [id, object] : objects) {
    if (!object.fill) continue;  // not a constant
    constants.push_back({&object, manager.GetHostPtr(map.GetBufferOfObject(id).handle)});
    bytes.push_back(object.size);
  }
  ParallelFor(bytes, [&](size_t i) {
    constants[i].object->fill(constants[i].memory, constants[i].object->size);
  });
  return true;
}

// Adapts the buffers of a compiled result to the shapes that its tensors have in this inference.
// `getSize` returns how many bytes a tensor with a dynamic shape needs now. Buffers only grow.
bool EnlargeDynamicBuffers(
    dla::CompiledResult& result, MemoryManager& manager,
    llvm::function_ref<std::optional<uint64_t>(const dla::MemoryObject& object)> getSize) {
  // Find out how many bytes each buffer needs for its objects with a dynamic shape.
  std::map<uint64_t, uint64_t> neededSizes;  // by the buffer's position in mBufferMap
  for (dla::MemoryObject& object : result.mMemoryMap.mObjectMap) {
    const dla::BufferRecord& buffer = result.mMemoryMap.mBufferMap[object.bufferIdx];
    if (buffer.HoldsStaticData() || !object.objGraphDimensions.IsDynamic()) continue;
    const std::optional<uint64_t> size = getSize(object);
    if (!size) {
      LogError("There can't be an object of shape {}", object.objRuntimeDimensions);
      return false;
    }
    object.objSize = *size;
    uint64_t& needed = neededSizes[object.bufferIdx];
    needed = std::max(needed, llvm::SaturatingAdd(object.offsetInBuffer, *size));
  }

  // Enlarge the buffers that are too small.
  for (const auto& [index, size] : neededSizes) {
    dla::BufferRecord& buffer = result.mMemoryMap.mBufferMap[index];
    if (size <= buffer.targetSize) continue;
    if (!manager.ReallocateBuffer(buffer.handle, size)) {
      LogError("Failed to reallocate buffer {} with size {}", buffer.handle, size);
      return false;
    }
    buffer.targetSize = size;
  }
  return true;
}

}  // namespace quiren
