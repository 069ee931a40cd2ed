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

std::unique_ptr<Device> CreateVPUDevice(Runtime& runtime, LayerPatcher patcher) {
  constexpr char kDevice[] = "VPU";
  const RuntimeSettings* settings = &runtime.GetSettings();
  // The accelerator system's own device has to exist before those of its accelerators.
  if (HwConfig::IsKolvexV1()) runtime.GetOrCreateDevice(TargetId::KOLVEX_1_0);
  if (IsVpuVersionInHwConfig(kDevice, 2)) {
    return std::make_unique<V2_0::VPUDevice>(settings, V2_0::OpenXrpInstance(), std::move(patcher));
  }
  const bool hasEngine =
      HwConfig::IsKolvexV2() && runtime.GetOrCreateDevice(TargetId::KOLVEX_2_0) != nullptr;
  if (IsVpuVersionInHwConfig(kDevice, 3)) {
    if (!hasEngine) {
      LogError("VPU 3.0 must be enabled together with KOLVEX 2.0");
      return nullptr;
    }
    auto& engine = static_cast<kolvex::V2_0::KolvexEngine&>(runtime.GetHostDevice());
    return std::make_unique<V3_0::VPUDevice>(settings, V3_0::XrpLibrary(), engine.GetSession(),
                                             std::move(patcher));
  }
  LogWarning("CreateVPUDevice: device version undefined, use the default settings");
  return std::make_unique<V2_0::VPUDevice>(settings, V2_0::OpenXrpInstance(), std::move(patcher));
}

}  // namespace quiren::platforms::vpu

namespace quiren::vpu {

void Register() {
  if (!HwConfig::IsDeviceListed("VPU")) return;
  using compiler::TargetId;
  for (const TargetId::Kind kind : {TargetId::VPU, TargetId::VPU_FPU}) {
    if (kind == TargetId::VPU_FPU && !HwConfig::HasVpuFpu()) continue;
    RegisterDeviceFactory(kind, [](Runtime& runtime) {
      return platforms::vpu::CreateVPUDevice(runtime, PatchCommand);
    });
    // Only the third generation depends on the accelerator system. The second one has a driver of
    // its own.
    if (platforms::vpu::IsVpuVersionInHwConfig("VPU", 3) && !platforms::HasDriverSystem(kind)) {
      continue;
    }
    TargetRegistry::Get().Register(kind, [](TargetId::Kind target, const CompilerOptions& options) {
      return std::make_unique<VpuBackend>(target, options);
    });
  }
}

}  // namespace quiren::vpu
