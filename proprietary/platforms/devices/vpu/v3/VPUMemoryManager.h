#pragma once

#include <memory>
#include <vector>

#include "proprietary/platforms/devices/vpu/VPUMemoryManager.h"
#include "proprietary/platforms/devices/vpu/v3/XrpDevice.h"

namespace quiren::platforms::vpu::V3_0 {

// Manages the buffers for version 3 of the VPU. Each buffer for an input, an output or code gets
// memory of its own, while buffers for constants and intermediate tensors lie in pools. Command
// records refer to a buffer by its handle.
class VPUMemoryManager : public VPUMemoryManagerBase {
 public:
  VPUMemoryManager(const RuntimeSettings* settings, std::unique_ptr<XrpDevice> device);
  ~VPUMemoryManager() override;

  const XrpDevice& GetXrpDevice() const { return *device_; }

  // Allocates one pool for all buffers for constants and intermediate tensors that were requested
  // since the last call.
  bool FinalizeAllocation() override;

 protected:
  std::unique_ptr<VPUBuffer> MakeBuffer(uint64_t handle, dla::BufferType type,
                                        uint32_t size) override;

 private:
  class Buffer;

  const std::unique_ptr<XrpDevice> device_;
  // GetMutex() guards `pools_` and `pending_`.
  std::vector<XrpMemory> pools_;
  std::vector<Buffer*> pending_;  // buffers that FinalizeAllocation places in the next pool
};

}  // namespace quiren::platforms::vpu::V3_0
