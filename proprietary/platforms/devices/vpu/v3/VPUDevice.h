#pragma once

#include <map>

#include "proprietary/platforms/devices/vpu/VPUDevice.h"
#include "proprietary/platforms/devices/vpu/v3/VPUMemoryManager.h"

namespace quiren::platforms::vpu::V3_0 {

// The VPU with the third generation of its driver library, which has plain functions.
class VPUDevice : public VPUDeviceBase {
 public:
  // The library allocates memory in `session`, that of the accelerator system.
  VPUDevice(const RuntimeSettings* settings, const XrpLibrary& library,
            std::shared_ptr<kolvex::KolvexSession> session, LayerPatcher patcher);

  util::StaticString GetTypeName() const override { return util::GetTypeName<VPUDevice>(); }

 protected:
  bool CheckLibrary(const quiren::vpu::VPUCompiledOptions* options,
                    const quiren::vpu::VPUOpInfo* operations) override;
  bool PrepareCommand(const dla::CompiledResult& result) override;
  bool RunCommand(const dla::CompiledResult& result, xrp::RunInfo& run) override;
  std::span<const uint8_t> GetStatus(const dla::CompiledResult& result) const override;
  std::vector<std::span<const uint8_t>> GetPreparedRequests(
      const dla::CompiledResult& result) override;

 private:
  VPUMemoryManager& GetManager() const;
  const XrpDevice& GetXrpDevice() const;

  std::map<uint64_t, XrpMemory> outputs_;  // the output buffer of each command, by its number
};

}  // namespace quiren::platforms::vpu::V3_0
