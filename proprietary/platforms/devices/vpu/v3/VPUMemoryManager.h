#pragma once

#include <memory>
#include <vector>

#include "proprietary/platforms/devices/vpu/VPUMemoryManager.h"
#include "proprietary/platforms/devices/vpu/v3/XrpDevice.h"

namespace quiren::platforms::vpu::V3_0 {

// Operands and code have memory of their own, temporaries and constants lie in pools. The index of
// a buffer in the commands is its handle.
class VPUMemoryManager : public VPUMemoryManagerBase {
 public:
  VPUMemoryManager(const RuntimeSettings* settings, std::unique_ptr<XrpDevice> device);
  ~VPUMemoryManager() override;

  const XrpDevice& GetXrpDevice() const { return *device_; }

  // Puts all buffers that wait for it into one pool.
  bool FinalizeAllocation() override;

 protected:
  std::unique_ptr<VPUBuffer> MakeBuffer(uint64_t handle, dla::BufferType type,
                                        uint32_t size) override;

 private:
  class Buffer;

  const std::unique_ptr<XrpDevice> device_;
  // Guarded by the lock.
  std::vector<XrpMemory> pools_;
  std::vector<Buffer*> pending_;  // whose memory comes with the next pool
};

}  // namespace quiren::platforms::vpu::V3_0
