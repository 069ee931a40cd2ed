#include "proprietary/platforms/devices/zuna/Register.h"

#include "common/HwConfig.h"
#include "compiler/TargetRegistry.h"
#include "proprietary/backends/zuna/v1/target/ZunaBackend.h"
#include "proprietary/backends/zuna/v3/target/ZunaBackend.h"
#include "proprietary/platforms/devices/zuna/ZUNADevice.h"
#include "runtime/DeviceFactory.h"

namespace quiren::zuna {

// Registers a compile target and a device for each version of ZUNA that this machine has, if its
// generation of Kolvex, the driver system, works with that version.
// Versions 1.5 to 2.1 share their classes, which are named V1_X.
void Register() {
  using compiler::TargetId;
  using platforms::CreateEngineDevice;
  namespace devices = platforms::zuna_linux;
  const std::pair<bool, TargetId::Kind> versions[] = {{HwConfig::HasZuna15(), TargetId::ZUNA_1_5},
                                                      {HwConfig::HasZuna17(), TargetId::ZUNA_1_7},
                                                      {HwConfig::HasZuna20(), TargetId::ZUNA_2_0},
                                                      {HwConfig::HasZuna21(), TargetId::ZUNA_2_1}};
  for (const auto& [isListed, kind] : versions) {
    if (!isListed || !platforms::HasKolvexFor(kind)) continue;
    TargetRegistry::Get().Register(kind, [](TargetId::Kind target, const CompilerOptions& options) {
      return std::make_unique<V1_X::ZunaBackend>(target, options);
    });
    RegisterDeviceFactory(kind, CreateEngineDevice<devices::V1_X::ZUNADevice>);
  }
  if (HwConfig::HasZuna30() && platforms::HasKolvexFor(TargetId::ZUNA_3_0)) {
    TargetRegistry::Get().Register(TargetId::ZUNA_3_0,
                                   [](TargetId::Kind target, const CompilerOptions& options) {
                                     return std::make_unique<V3_0::ZunaBackend>(target, options);
                                   });
    RegisterDeviceFactory(TargetId::ZUNA_3_0, CreateEngineDevice<devices::V3_0::ZUNADevice>);
  }
}

}  // namespace quiren::zuna
