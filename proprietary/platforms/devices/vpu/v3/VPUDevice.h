#pragma once

#include <map>

#include "proprietary/platforms/devices/vpu/VPUDevice.h"
#include "proprietary/platforms/devices/vpu/v3/VPUMemoryManager.h"

namespace quiren::platforms::vpu::V3_0 {

// The device for version 3 of the VPU. XrpDevice calls the VPU's driver library for it.
class VPUDevice : public VPUDeviceBase {
 public:
  // `session` is that of Kolvex, in which the driver library allocates memory.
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

  std::map<uint64_t, XrpMemory> outputs_;  // by command number: the command's output buffer
};

}  // namespace quiren::platforms::vpu::V3_0
