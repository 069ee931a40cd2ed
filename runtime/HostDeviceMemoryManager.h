#pragma once

#include <limits>
#include <mutex>
#include <vector>

#include "common/HostMemory.h"
#include "common/TypeName.h"
#include "runtime/MemoryManager.h"

namespace quiren {

// Manages buffers in the memory of this process, for devices that work there, such as the CPU. A
// buffer uses either its own memory or the caller's; see HintFrontendBuffer.
//
// All functions are thread-safe, since the caller's thread prepares one result while a worker runs
// another.
class HostDeviceMemoryManager : public MemoryManager {
 public:
  explicit HostDeviceMemoryManager(
      const RuntimeSettings* settings,
      std::string_view typeName = util::GetTypeName<HostDeviceMemoryManager>())
      : MemoryManager(typeName, settings) {}

  using MemoryManager::Allocate;
  uint64_t Allocate(uint64_t size, dla::BufferType type, dla::MemoryAffinity affinity,
                    const dla::CompiledResult* owner) override;
  // Allocates one block of memory for all static buffers that don't have any yet.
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
    uint64_t size;                    // bytes
    uint8_t* callerMemory = nullptr;  // used instead of `memory` unless it is nullptr
  };

  // Returns the buffer with this handle. The caller must hold `mutex_`.
  Buffer& GetBuffer(uint64_t handle);

  std::mutex mutex_;                     // protects the members below
  std::vector<Buffer> buffers_;          // handle 1 is the first one
  std::vector<uint64_t> pendingStatic_;  // handles of static buffers without memory
};

namespace platforms {

// The manager of the devices GPU, IMG and NEON. Each of them gives it a `typeName` of its own, for
// log lines.
class HostBufferMemoryManager : public HostDeviceMemoryManager {
 public:
  explicit HostBufferMemoryManager(
      const RuntimeSettings* settings,
      std::string_view typeName = util::GetTypeName<HostBufferMemoryManager>())
      : HostDeviceMemoryManager(settings, typeName) {}
};

}  // namespace platforms
}  // namespace quiren
