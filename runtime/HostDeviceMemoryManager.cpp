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

// Allocates a buffer of `size` bytes in the host's memory. Returns its handle, which is its
// position in `buffers_`, counted from 1, or kNoHandle if there isn't enough memory.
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

// Allocates one block of memory for all static buffers (constants) that were requested since the
// last call, and divides it among them.
bool HostDeviceMemoryManager::FinalizeAllocation() {
  constexpr uint64_t kAlignment = alignof(std::max_align_t);  // as memory from the heap has it
  std::lock_guard lock(mutex_);
  const std::vector<uint64_t> handles = std::exchange(pendingStatic_, {});
  if (handles.empty()) return true;

  // Each buffer takes up to `kAlignment` bytes more than its size, so that the next one is aligned.
  uint64_t total = 0;
  for (const uint64_t handle : handles) {
    total = llvm::SaturatingAdd(total, llvm::SaturatingAdd(GetBuffer(handle).size, kAlignment));
  }
  const std::shared_ptr<uint8_t[]> block = MakeHostMemory(total);
  if (!block) {
    LogError("Fail to allocate {} bytes for constants", total);
    return false;
  }

  // Each buffer gets a pointer to its own part of the block. These pointers own the whole block
  // together, so it is freed when the last of them is destroyed.
  uint8_t* begin = block.get();
  for (const uint64_t handle : handles) {
    Buffer& buffer = GetBuffer(handle);
    buffer.memory = std::shared_ptr<uint8_t[]>(block, begin);
    begin += AlignTo(buffer.size, kAlignment);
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

// Enlarges a buffer to `size` bytes if it is smaller. What was in it is lost then. Returns false if
// there isn't enough memory, or if a buffer that must grow lies in the caller's memory.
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
