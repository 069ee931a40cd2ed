#include "runtime/Device.h"

#include <algorithm>
#include <cstring>

#include "common/Log.h"
#include "qir/serialization/CompiledResult.h"
#include "qir/serialization/GraphSerializer.h"
#include "runtime/Frame.h"
#include "runtime/HostDeviceMemoryManager.h"
#include "runtime/Transit.h"

namespace quiren {
namespace {

// Copies nothing if the device already works in the caller's memory. That memory may be read-only,
// or other devices may be using it, so even writing the same bytes could do harm.
void CopyUnlessSame(void* destination, const void* source, uint64_t size) {
  if (destination != source && size > 0) std::memmove(destination, source, size);
}

// Returns the current size of the buffer in bytes. A buffer with a dynamic shape can have grown.
uint64_t GetCapacity(const DeviceBufferRef& buffer) {
  if (buffer.size != DeviceBufferRef::kDynamicSize) return buffer.size;
  return buffer.compiledResult->mMemoryMap.GetBufferOfObject(buffer.objId).targetSize;
}

}  // namespace

DeviceBufferRef MakeBufferRef(MemoryManager& manager, dla::CompiledResult& result, uint64_t objId) {
  const dla::MemoryObject& object = result.mMemoryMap.GetObject(objId);
  const dla::BufferRecord& buffer = result.mMemoryMap.mBufferMap[object.bufferIdx];
  const bool isDynamic = object.objGraphDimensions.IsDynamic();
  return {&manager, &result, buffer.handle, objId,
          isDynamic ? DeviceBufferRef::kDynamicSize : buffer.targetSize};
}

Device::Device(const RuntimeSettings* settings)
    : Device(settings, std::make_unique<HostDeviceMemoryManager>(settings)) {}

Device::Device(const RuntimeSettings* settings, std::unique_ptr<MemoryManager> memoryManager)
    : settings_(settings),
      ownedMemoryManager_(std::move(memoryManager)),
      memoryManager_(ownedMemoryManager_.get()) {}

Device::Device(const RuntimeSettings* settings, MemoryManager& engine)
    : settings_(settings), memoryManager_(&engine) {}

Device::~Device() = default;

std::span<uint8_t> Device::GetCode(const dla::CompiledResult& result, size_t i) const {
  const dla::BufferRecord& buffer = result.GetCodeBuffer(i);
  if (buffer.handle == dla::kNoHandle) return {};
  return std::span(GetMemoryManager().GetHostPtr(buffer.handle), buffer.targetSize);
}

// With BufferType::kInput, makes what the host has written into the inputs of a compiled result
// visible to the accelerator. With kOutput, makes what the accelerator has written into the outputs
// visible to the host.
bool Device::SyncBuffers(const dla::CompiledResult& result, dla::BufferType type) const {
  MemoryManager& manager = GetMemoryManager();
  return std::ranges::all_of(result.mMemoryMap.mBufferMap, [&](const dla::BufferRecord& buffer) {
    // A buffer in the chip's own memory has no address for the host. The host can't use it, so
    // there is nothing to synchronise.
    const bool isReachable = manager.GetHostPtr(buffer.handle) != nullptr;
    if (buffer.bufferType != type || !isReachable) return true;
    return type == dla::BufferType::kInput ? manager.SyncBuffer(buffer.handle)
                                           : manager.InvalidateBuffer(buffer.handle);
  });
}

void Device::MapDeviceMemory(dla::CompiledResult& result) {
  MemoryManager& manager = GetMemoryManager();
  for (dla::CodeInfo& code : result.mCodeInfoTable) {
    const uint64_t handle = result.mMemoryMap.GetBufferOfObject(code.mCodeObjId).handle;
    result.mMemoryMap.MapMovedBuffers(
        code.mBindings, manager.GetHostPtr(handle),
        [&manager](uint64_t buffer) { return manager.GetDevBufferRef(buffer); });
  }
}

bool Device::CopyToDevice(const DeviceBufferRef& buffer, const void* source, uint64_t length) {
  CopyUnlessSame(buffer.memoryManager->GetHostPtr(buffer.handle), source,
                 std::min(length, GetCapacity(buffer)));
  return true;
}

bool Device::CopyFromDevice(void* destination, uint64_t length, const DeviceBufferRef& buffer) {
  CopyUnlessSame(destination, buffer.memoryManager->GetHostPtr(buffer.handle),
                 std::min(length, GetCapacity(buffer)));
  return true;
}

// Fetches the tensors that other compiled results have written for this one: their data if
// `afterInputs` is true, and otherwise only their shapes. In spite of the function's name, these
// tensors aren't constants.
bool Device::FillConstantData(dla::CompiledResult& result, const TransitRecord& transit,
                              bool afterInputs) {
  for (const auto& [link, entries] : result.mIOOpndToTensorMap.mInputMap) {
    if (!dla::IsTransitLink(link)) continue;
    for (const dla::IOEntry& entry : entries) {
      if (!transit.FetchObject(result, entry.mId, afterInputs)) return false;
    }
  }
  return true;
}

void Device::ExecuteFenced(std::vector<IOBinding>) {
  LogFatal("Fenced execution is not supported");
}

bool Device::SetObjectRuntimeDims(dla::CompiledResult& result, uint64_t objId,
                                  const qir::Dimensions& dims) {
  result.SetObjectRuntimeDims(objId, dims);
  return true;
}

const qir::Dimensions& Device::GetObjectRuntimeDims(const dla::CompiledResult& result,
                                                    uint64_t objId) const {
  return result.GetObjectRuntimeDims(objId);
}

std::unique_ptr<platforms::LoadedSections> Device::DeserializeTargetData(
    std::span<const SectionRecord> sections) {
  auto loaded = std::make_unique<platforms::LoadedSections>();
  for (const SectionRecord& section : sections) qir::DeserializeGraph(*loaded, section);
  return loaded;
}

void Device::GeneratePerformanceReport(dla::CompiledResult&, std::string_view) {
  LogInfo("{} not support HW PMU report.", GetMemoryManager().GetTypeName());
}

}  // namespace quiren
