#pragma once

#include <functional>
#include <map>
#include <mutex>

#include "common/HostMemory.h"
#include "proprietary/backends/kipu/platform/Buffers.h"
#include "proprietary/backends/kipu/platform/EngineMemory.h"
#include "qir/serialization/MemoryMap.h"
#include "runtime/MemoryManager.h"

namespace quiren::platforms::kipu_dev {

// Manages the buffers of the KIPU. There are three kinds:
//   - frontend buffers, for the inputs and outputs of a compiled network: memory that the CPU and
//     the KIPU share, allocated here or provided by others, such as the application;
//   - code buffers, for patterns: ordinary memory of the CPU;
//   - device buffers, for a network that is being compiled: buffers of the KIPU's runtime.
//
// Several threads may use a manager: one can prepare a compiled network while another one runs.
class KIPUMemoryMgr : public IonMemoryManager {
 public:
  KIPUMemoryMgr(const RuntimeSettings* settings,
                std::shared_ptr<const kipu::KIPUEngineBinding> engine);

  uint64_t Allocate(uint64_t size, dla::BufferType type, dla::MemoryAffinity affinity,
                    const dla::CompiledResult* owner) override;
  using IonMemoryManager::Allocate;
  bool FinalizeAllocation() override { return true; }
  bool HintFrontendBuffer(uint64_t handle, void* address, const IoBufferDescriptor* descriptor,
                          uint64_t size) override;
  uint8_t* GetHostPtr(uint64_t handle) override;
  uint64_t GetDevBufferRef(uint64_t handle) override;
  bool SyncBuffer(uint64_t handle) override;
  bool InvalidateBuffer(uint64_t handle) override;
  bool IsION(uint64_t handle) override;

  // Returns the memory of a frontend buffer, or nullptr if it has none. Also logs an error if there
  // is no such buffer.
  std::shared_ptr<const kipu::KIPUMemory> GetFrontendMemory(uint64_t handle);
  // Makes this object call `callback` whenever the frontend buffer `handle` has got other memory.
  // `callback` returns false if the new memory can't be used. Does nothing if the buffer has a
  // callback already.
  void SetFrontendCallback(uint64_t handle, std::function<bool()> callback);
  const std::shared_ptr<const kipu::KIPUEngineBinding>& GetEngine() const { return engine_; }

  // Allocates a device buffer. If the runtime has no room in L1 or L2, the buffer lies in DRAM. The
  // buffer's name begins with an abbreviation of `type`. Patterns refer to inputs and outputs by
  // these names.
  uint64_t Allocate(const kipu::KIPURuntimeConfig& config, uint64_t size, dla::BufferType type,
                    dla::MemoryAffinity affinity);
  kipu::MemoryObject GetMemoryObject(uint64_t handle);
  std::optional<std::string> FindBufferName(uint64_t handle);

  // A part of a device buffer.
  struct Part {
    uint32_t origin, size;  // in bytes
    uint32_t access;        // as in MemoryController::AddMemoryRequest
    std::string name;
  };
  // Creates a buffer for a part of `arena`, a device buffer that memory requests share. There is
  // one arena for all requests in L1, and one for all requests in L2. If the part can't be created,
  // creates a buffer in DRAM instead. Returns an empty object and logs the reason if that fails,
  // too.
  kipu::MemoryObject AllocateArenaBuffer(const kipu::KIPURuntimeConfig& config, uint64_t arena,
                                         const Part& part);
  // Creates a buffer for one memory request, as a part of the device buffer `buffer`. Several
  // requests can use `buffer` one after the other, so their parts can overlap. `index` numbers
  // these requests from 0 on, and only appears in the name of the part. Returns an empty object and
  // logs the reason on failure.
  kipu::MemoryObject AllocateSubBuffer(uint64_t buffer, uint32_t index, const Part& part);

  // Releases a device buffer or a code buffer.
  void Release(uint64_t handle);
  size_t CountDeviceBuffers();
  size_t CountCodeBuffers();

 private:
  struct DeviceBuffer {
    kipu::MemoryObject object;
    std::string name;
  };
  struct FrontendBuffer {
    std::shared_ptr<const kipu::KIPUMemory> memory;  // nullptr if the last replacement failed
    uint32_t size;                                   // in bytes, as requested from Allocate
  };

  // Returns the memory of a frontend buffer, or nullptr if it has none. Also logs an error if there
  // is no such buffer. `function` is the caller's name, for the error message.
  std::shared_ptr<const kipu::KIPUMemory> FindMemory(uint64_t handle, const char* function);
  // Replaces the memory of a frontend buffer by `memory`, and calls the buffer's callback, if any.
  // Returns false if the buffer can't be used with the new memory. If `memory` is nullptr, only
  // removes the old memory, and returns false.
  bool ReplaceMemory(uint64_t handle, std::shared_ptr<const kipu::KIPUMemory> memory);
  // Creates a buffer in DRAM that isn't a part of another one. Ignores `part.origin`.
  kipu::MemoryObject AllocateBuffer(const kipu::KIPURuntimeConfig& config, const Part& part);
  // Allocate the memory for a new handle. Return false on failure.
  bool AllocateCodeBuffer(uint64_t handle, uint32_t size);
  bool AllocateFrontendBuffer(uint64_t handle, uint32_t size);
  uint64_t TakeHandle();

  const std::shared_ptr<const kipu::KIPUEngineBinding> engine_;
  std::mutex mutex_;
  uint64_t nextHandle_ = 0;
  std::map<uint64_t, DeviceBuffer> deviceBuffers_;
  std::map<uint64_t, HostMemory> codeBuffers_;
  std::map<uint64_t, FrontendBuffer> frontendBuffers_;
  std::map<uint64_t, std::function<bool()>> callbacks_;
};

}  // namespace quiren::platforms::kipu_dev
