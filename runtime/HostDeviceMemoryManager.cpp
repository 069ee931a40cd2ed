#include "runtime/HostDeviceMemoryManager.h"

#include <llvm/Support/MathExtras.h>

#include <cstddef>

#include "common/Arithmetic.h"
#include "common/Log.h"
#include "qir/serialization/MemoryMap.h"

namespace quiren {

HostDeviceMemoryManager::Buffer& HostDeviceMemoryManager::GetBuffer(uint64_t handle) {
  QUIREN_CHECK(handle - 1 < buffers_.size()) << "no buffer " << handle;
  return buffers_[handle - 1];
}

uint64_t HostDeviceMemoryManager::Allocate(uint64_t size, dla::BufferType type, dla::MemoryAffinity,
                                           const dla::CompiledResult*) {
  // Static buffers get their memory later, in FinalizeAllocation.
  const bool isStatic = type == dla::BufferType::kStatic;
  HostMemory memory = isStatic ? nullptr : MakeHostMemory(size);
  if (!memory && !isStatic) return dla::kNoHandle;
  std::lock_guard lock(mutex_);
  buffers_.push_back({std::move(memory), size});
  if (isStatic) pendingStatic_.push_back(buffers_.size());
  return buffers_.size();
}

bool HostDeviceMemoryManager::FinalizeAllocation() {
  constexpr uint64_t kAlignment = alignof(std::max_align_t);  // as memory from the heap has it
  std::lock_guard lock(mutex_);
  const std::vector<uint64_t> handles = std::exchange(pendingStatic_, {});
  if (handles.empty()) return true;

  uint64_t total = 0;
  for (const uint64_t handle : handles) {
    total = llvm::SaturatingAdd(total, llvm::SaturatingAdd(GetBuffer(handle).size, kAlignment));
  }
  std::shared_ptr<uint8_t[]> next = MakeHostMemory(total);
  if (!next) {
    LogError("Fail to allocate {} bytes for constants", total);
    return false;
  }

  // Each buffer's pointer shares the ownership of the whole block.
  for (const uint64_t handle : handles) {
    Buffer& buffer = GetBuffer(handle);
    buffer.memory = next;
    next = {next, next.get() + AlignTo(buffer.size, kAlignment)};
  }
  return true;
}

bool HostDeviceMemoryManager::HintFrontendBuffer(uint64_t handle, void* address,
                                                 const IoBufferDescriptor*, uint64_t) {
  std::lock_guard lock(mutex_);
  GetBuffer(handle).callerMemory = static_cast<uint8_t*>(address);
  return true;
}

uint8_t* HostDeviceMemoryManager::GetHostPtr(uint64_t handle) {
  std::lock_guard lock(mutex_);
  const Buffer& buffer = GetBuffer(handle);
  return buffer.callerMemory ? buffer.callerMemory : buffer.memory.get();
}

uint64_t HostDeviceMemoryManager::GetDevBufferRef(uint64_t handle) {
  return reinterpret_cast<uintptr_t>(GetHostPtr(handle));
}

bool HostDeviceMemoryManager::ReallocateBuffer(uint64_t handle, uint64_t size) {
  std::lock_guard lock(mutex_);
  Buffer& buffer = GetBuffer(handle);
  if (size <= buffer.size) return true;
  if (buffer.callerMemory) return false;
  HostMemory memory = MakeHostMemory(size);
  if (!memory) return false;
  buffer.memory = std::move(memory);
  buffer.size = size;
  return true;
}

}  // namespace quiren
