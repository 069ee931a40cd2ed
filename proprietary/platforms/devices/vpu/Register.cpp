#include "proprietary/platforms/devices/vpu/Register.h"

#include "common/HwConfig.h"
#include "common/Log.h"
#include "common/TargetId.h"
#include "compiler/TargetRegistry.h"
#include "proprietary/backends/vpu/target/CommandPatcher.h"
#include "proprietary/backends/vpu/target/VpuBackend.h"
#include "proprietary/platforms/devices/kolvex/KolvexEngine.h"
#include "proprietary/platforms/devices/kolvex/KolvexEngineDevice.h"
#include "proprietary/platforms/devices/vpu/v2/VPUDevice.h"
#include "proprietary/platforms/devices/vpu/v3/VPUDevice.h"
#include "runtime/DeviceFactory.h"
#include "runtime/Runtime.h"

namespace quiren::platforms::vpu {

using compiler::TargetId;

// Creates the device for version 3 of the VPU, which needs the second generation of Kolvex, the
// driver system. `hasKolvex` tells whether there is a device for that.
static std::unique_ptr<Device> CreateVersion3(Runtime& runtime, bool hasKolvex,
                                              LayerPatcher patcher) {
  if (!hasKolvex) {
    LogError("VPU 3.0 must be enabled together with KOLVEX 2.0");
    return nullptr;
  }
  auto& engine = static_cast<kolvex::V2_0::KolvexEngine&>(runtime.GetHostDevice());
  return std::make_unique<V3_0::VPUDevice>(&runtime.GetSettings(), V3_0::XrpLibrary(),
                                           engine.GetSession(), std::move(patcher));
}

// Returns a device for the VPU, the chip's vision DSP. `patcher` adapts commands to dynamic shapes.
std::unique_ptr<Device> CreateVPUDevice(Runtime& runtime, LayerPatcher patcher) {
  constexpr char kDevice[] = "VPU";
  const RuntimeSettings* settings = &runtime.GetSettings();
  // Kolvex's own device has to exist before those of its accelerators.
  if (HwConfig::IsKolvexV1()) runtime.GetOrCreateDevice(TargetId::KOLVEX_1_0);
  if (IsVpuVersionInHwConfig(kDevice, 2)) {
    return std::make_unique<V2_0::VPUDevice>(settings, V2_0::OpenXrpInstance(), std::move(patcher));
  }
  const bool hasKolvex =
      HwConfig::IsKolvexV2() && runtime.GetOrCreateDevice(TargetId::KOLVEX_2_0) != nullptr;
  if (IsVpuVersionInHwConfig(kDevice, 3)) {
    return CreateVersion3(runtime, hasKolvex, std::move(patcher));
  }

  LogWarning("CreateVPUDevice: device version undefined, use the default settings");
  return std::make_unique<V2_0::VPUDevice>(settings, V2_0::OpenXrpInstance(), std::move(patcher));
}

}  // namespace quiren::platforms::vpu

namespace quiren::vpu {

// Registers the VPU, the chip's vision DSP, as a target for the compiler and as a device for the
// runtime. There is a second target for a VPU that has a floating-point unit (FPU).
void Register() {
  if (!HwConfig::IsDeviceListed("VPU")) return;
  using compiler::TargetId;
  for (const TargetId::Kind kind : {TargetId::VPU, TargetId::VPU_FPU}) {
    if (kind == TargetId::VPU_FPU && !HwConfig::HasVpuFpu()) continue;
    RegisterDeviceFactory(kind, [](Runtime& runtime) {
      return platforms::vpu::CreateVPUDevice(runtime, PatchCommand);
    });
    // Version 3 of the VPU needs the second generation of Kolvex, the driver system.
    if (platforms::vpu::IsVpuVersionInHwConfig("VPU", 3) && !platforms::HasKolvexFor(kind)) {
      continue;
    }
    TargetRegistry::Get().Register(kind, [](TargetId::Kind target, const CompilerOptions& options) {
      return std::make_unique<VpuBackend>(target, options);
    });
  }
}

}  // namespace quiren::vpu
