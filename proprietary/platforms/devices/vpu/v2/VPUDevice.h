#pragma once

#include "proprietary/platforms/devices/vpu/VPUDevice.h"
#include "proprietary/platforms/devices/vpu/v2/VPUMemoryManager.h"

namespace quiren::platforms::vpu::V2_0 {

// The device for version 2 of the VPU. Its driver library is used through an object,
// xrp::v2::Device.
class VPUDevice : public VPUDeviceBase {
 public:
  VPUDevice(const RuntimeSettings* settings, XrpInstance instance, LayerPatcher patcher);

  util::StaticString GetTypeName() const override { return util::GetTypeName<VPUDevice>(); }

 protected:
  bool CheckLibrary(const quiren::vpu::VPUCompiledOptions* options,
                    const quiren::vpu::VPUOpInfo* operations) override;
  bool PrepareCommand(const dla::CompiledResult& result) override;
  bool RunCommand(const dla::CompiledResult& result, xrp::RunInfo& run) override;
  std::vector<std::span<const uint8_t>> GetPreparedRequests(
      const dla::CompiledResult& result) override;

 private:
  VPUMemoryManager& GetManager() const;
  // Asks the DSP about its library of operations. DspConnection::ask describes the parameters.
  bool Ask(std::string_view name, std::span<quiren::vpu::CommandRecord> records,
           std::span<uint8_t> answer);
};

}  // namespace quiren::platforms::vpu::V2_0
