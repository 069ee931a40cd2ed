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

static std::unique_ptr<Device> CreateVersion2(Runtime& runtime, LayerPatcher patcher) {
  return std::make_unique<V2_0::VPUDevice>(&runtime.GetSettings(), V2_0::OpenXrpInstance(),
                                           std::move(patcher));
}

// Returns a device for version 3 of the VPU, or nullptr if the device for the second generation of
// Kolvex is missing. The VPU's driver library allocates memory in Kolvex's session.
static std::unique_ptr<Device> CreateVersion3(Runtime& runtime, LayerPatcher patcher) {
  if (!runtime.HasDevice(TargetId::KOLVEX_2_0)) {
    LogError("VPU 3.0 must be enabled together with KOLVEX 2.0");
    return nullptr;
  }
  auto& engine = static_cast<kolvex::V2_0::KolvexEngine&>(runtime.GetHostDevice());
  return std::make_unique<V3_0::VPUDevice>(&runtime.GetSettings(), V3_0::XrpLibrary(),
                                           engine.GetSession(), std::move(patcher));
}

// Returns a device for the VPU, the chip's vision DSP. `patcher` adapts commands to dynamic shapes.
std::unique_ptr<Device> CreateVPUDevice(Runtime& runtime, LayerPatcher patcher) {
  // Kolvex is the accelerators' driver system. If this machine has its first generation, create the
  // device for Kolvex before that for the VPU.
  if (HwConfig::IsKolvexV1()) runtime.GetOrCreateDevice(TargetId::KOLVEX_1_0);
  if (IsVpuVersionInHwConfig("VPU", 2)) return CreateVersion2(runtime, std::move(patcher));

  // If this machine has the second generation of Kolvex, create the device for Kolvex first. The
  // device for version 3 of the VPU needs it.
  if (HwConfig::IsKolvexV2()) runtime.GetOrCreateDevice(TargetId::KOLVEX_2_0);
  if (IsVpuVersionInHwConfig("VPU", 3)) return CreateVersion3(runtime, std::move(patcher));

  LogWarning("CreateVPUDevice: device version undefined, use the default settings");
  return CreateVersion2(runtime, std::move(patcher));
}

}  // namespace quiren::platforms::vpu

namespace quiren::vpu {

using compiler::TargetId;

// Returns whether networks that are compiled for the VPU can run on this machine. Version 3 of the
// VPU needs the second generation of Kolvex, the accelerators' driver system. Logs a warning if
// that is missing.
static bool CanRunNetworks(TargetId::Kind kind) {
  const bool needsKolvex = platforms::vpu::IsVpuVersionInHwConfig("VPU", 3);
  return !needsKolvex || platforms::HasKolvexFor(kind);
}

// Registers the VPU under one of its target kinds, for the runtime and for the compiler.
static void RegisterKind(TargetId::Kind kind) {
  // The runtime creates a device when it loads a network for the VPU. PatchCommand adapts the
  // network's commands to dimensions that are only known in an inference.
  RegisterDeviceFactory(kind, [](Runtime& runtime) {
    return platforms::vpu::CreateVPUDevice(runtime, /*patcher=*/PatchCommand);
  });

  // Don't let the compiler use a VPU that can't run the networks.
  if (!CanRunNetworks(kind)) return;
  TargetRegistry::Get().Register(kind, [](TargetId::Kind target, const CompilerOptions& options) {
    return std::make_unique<VpuBackend>(target, options);
  });
}

// Registers the VPU, the chip's vision DSP, if this machine has one. A VPU with a floating-point
// unit (FPU) is registered as two target kinds.
void Register() {
  if (!HwConfig::IsDeviceListed("VPU")) return;
  RegisterKind(TargetId::VPU);
  if (HwConfig::HasVpuFpu()) RegisterKind(TargetId::VPU_FPU);
}

}  // namespace quiren::vpu
