#pragma once

#include <limits>
#include <mutex>
#include <vector>

#include "common/HostMemory.h"
#include "common/TypeName.h"
#include "runtime/MemoryManager.h"

namespace quiren {

// Buffers in the memory of this process, for devices that work there. What code refers to is the
// address that a buffer has now: its own memory, or the caller's.
//
// Stands concurrent use: the caller's thread prepares one result while a worker runs another.
class HostDeviceMemoryManager : public MemoryManager {
 public:
  explicit HostDeviceMemoryManager(
      const RuntimeSettings* settings,
      std::string_view typeName = util::GetTypeName<HostDeviceMemoryManager>())
      : MemoryManager(typeName, settings) {}

  using MemoryManager::Allocate;
  uint64_t Allocate(uint64_t size, dla::BufferType type, dla::MemoryAffinity affinity,
                    const dla::CompiledResult* owner) override;
  // Gives static buffers their memory, all of them in one block.
  bool FinalizeAllocation() override;
  bool HintFrontendBuffer(uint64_t handle, void* address, const IoBufferDescriptor* descriptor,
                          uint64_t size) override;
  uint8_t* GetHostPtr(uint64_t handle) override;
  uint64_t GetDevBufferRef(uint64_t handle) override;
  uint64_t GetAddressableSize() const override { return std::numeric_limits<uint64_t>::max(); }
  bool ReallocateBuffer(uint64_t handle, uint64_t size) override;

 private:
  struct Buffer {
    std::shared_ptr<uint8_t[]> memory;
    uint64_t size;
    uint8_t* callerMemory = nullptr;
  };

  // To be called under the lock.
  Buffer& GetBuffer(uint64_t handle);

  std::mutex mutex_;
  std::vector<Buffer> buffers_;          // a handle is a position, counted from 1
  std::vector<uint64_t> pendingStatic_;  // whose memory comes with the next block
};

namespace platforms {

// The same, under the name by which the devices of GPU, IMG and NEON know it.
class HostBufferMemoryManager : public HostDeviceMemoryManager {
 public:
  explicit HostBufferMemoryManager(
      const RuntimeSettings* settings,
      std::string_view typeName = util::GetTypeName<HostBufferMemoryManager>())
      : HostDeviceMemoryManager(settings, typeName) {}
};

}  // namespace platforms
}  // namespace quiren
