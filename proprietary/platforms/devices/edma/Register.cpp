#include "proprietary/platforms/devices/edma/Register.h"

#include "common/HwConfig.h"
#include "compiler/TargetPriority.h"
#include "compiler/TargetRegistry.h"
#include "proprietary/backends/edma/EDMATarget.h"
#include "proprietary/backends/edma/v2/EDMATarget.h"
#include "proprietary/platforms/devices/edma/EDMADevice.h"
#include "runtime/DeviceFactory.h"

namespace quiren::edma {

using compiler::TargetId;

namespace {

// Registers the compile target and the device of one version of EDMA, the copy engine. If a machine
// has both versions, tensors that pass between other targets are rather converted by the one with
// the higher `priority`.
template <class Target, class Device>
void RegisterVersion(TargetId::Kind kind, int32_t priority) {
  if (!platforms::HasKolvexFor(kind)) return;
  TargetRegistry::Get().Register(kind, [](TargetId::Kind target, const CompilerOptions& options) {
    return std::make_unique<Target>(target, options);
  });
  compiler::RegisterTargetPriority(kind, priority);
  RegisterDeviceFactory(kind, platforms::CreateEngineDevice<Device>);
}

}  // namespace

void Register() {
  namespace devices = platforms::edma_linux;
  if (HwConfig::HasEdma20()) {
    RegisterVersion<V2_0::EDMATarget, devices::V2_0::EDMADevice>(TargetId::EDMA_2_0,
                                                                 /*priority=*/10);
  }
  if (HwConfig::HasEdma30()) {
    RegisterVersion<V3_0::EDMATarget, devices::V3_0::EDMADevice>(TargetId::EDMA_3_0,
                                                                 /*priority=*/20);
  }
}

}  // namespace quiren::edma
