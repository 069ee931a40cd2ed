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

// The buffers of a KIPU. Those of results are memory that host and KIPU see, or a caller's; code is
// plain host memory. While a network is compiled, it also keeps buffers of the runtime.
//
// Stands concurrent use: the caller's thread prepares one result while a worker runs another.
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

  // What patterns get of a result's buffer. Null, and a line in the log, without such a buffer.
  std::shared_ptr<const kipu::KIPUMemory> GetFrontendMemory(uint64_t handle);
  // Called whenever a buffer has moved; false when it can't be used there. The first one stays.
  void SetFrontendCallback(uint64_t handle, std::function<bool()> callback);
  const std::shared_ptr<const kipu::KIPUEngineBinding>& GetEngine() const { return engine_; }

  // Buffers of a compilation. Those of L1 and L2 lie in DRAM when the runtime refuses them. The
  // type is the first part of the name, which patterns know the buffer by.
  uint64_t Allocate(const kipu::KIPURuntimeConfig& config, uint64_t size, dla::BufferType type,
                    dla::MemoryAffinity level);
  kipu::MemoryObject GetMemoryObject(uint64_t handle);
  std::optional<std::string> FindBufferName(uint64_t handle);
  // A part of such a buffer; an empty object, and a line in the log, when there is none.
  struct Part {
    uint32_t origin, size;
    uint32_t access;  // as in MemoryController::AddMemoryRequest
    std::string name;
  };
  // The part may be shared in time with others,
  kipu::MemoryObject AllocateArenaBuffer(const kipu::KIPURuntimeConfig& config, uint64_t arena,
                                         const Part& part);
  // or is the `index`th one that has the whole buffer.
  kipu::MemoryObject AllocateSubBuffer(uint64_t buffer, uint32_t index, const Part& part);

  // Gives a buffer of a compilation back, or code.
  void Release(uint64_t handle);
  size_t CountDeviceBuffers();
  size_t CountCodeBuffers();

 private:
  struct DeviceBuffer {
    kipu::MemoryObject object;
    std::string name;
  };
  struct FrontendBuffer {
    std::shared_ptr<const kipu::KIPUMemory> memory;  // null when there was none to be had
    uint32_t size;                                   // as it was first asked for
  };

  // Null, and a line in the log, without such a buffer.
  std::shared_ptr<const kipu::KIPUMemory> FindMemory(uint64_t handle, const char* function);
  kipu::MemoryObject AllocateBuffer(const kipu::KIPURuntimeConfig& config, const Part& part);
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
