#include "proprietary/platforms/devices/zuna/Register.h"

#include "common/HwConfig.h"
#include "compiler/TargetRegistry.h"
#include "proprietary/backends/zuna/v1/target/ZunaBackend.h"
#include "proprietary/backends/zuna/v3/target/ZunaBackend.h"
#include "proprietary/platforms/devices/zuna/ZUNADevice.h"
#include "runtime/DeviceFactory.h"

namespace quiren::zuna {

// Registers a compile target and a device for one of the versions 1.5 to 2.1, which share their
// classes.
static void RegisterVersion1Or2(compiler::TargetId::Kind version) {
  TargetRegistry::Get().Register(
      version, [](compiler::TargetId::Kind target, const CompilerOptions& options) {
        return std::make_unique<V1_X::ZunaBackend>(target, options);
      });
  RegisterDeviceFactory(version,
                        platforms::CreateEngineDevice<platforms::zuna_linux::V1_X::ZUNADevice>);
}

static void RegisterVersion3() {
  using compiler::TargetId;
  TargetRegistry::Get().Register(TargetId::ZUNA_3_0,
                                 [](TargetId::Kind target, const CompilerOptions& options) {
                                   return std::make_unique<V3_0::ZunaBackend>(target, options);
                                 });
  RegisterDeviceFactory(TargetId::ZUNA_3_0,
                        platforms::CreateEngineDevice<platforms::zuna_linux::V3_0::ZUNADevice>);
}

// Registers a compile target and a device for each version of ZUNA that this machine has, if its
// generation of Kolvex, the driver system, works with that version.
void Register() {
  using compiler::TargetId;
  using platforms::HasKolvexFor;
  const std::pair<bool, TargetId::Kind> versions[] = {{HwConfig::HasZuna15(), TargetId::ZUNA_1_5},
                                                      {HwConfig::HasZuna17(), TargetId::ZUNA_1_7},
                                                      {HwConfig::HasZuna20(), TargetId::ZUNA_2_0},
                                                      {HwConfig::HasZuna21(), TargetId::ZUNA_2_1}};
  for (const auto& [isListed, version] : versions) {
    if (isListed && HasKolvexFor(version)) RegisterVersion1Or2(version);
  }
  if (HwConfig::HasZuna30() && HasKolvexFor(TargetId::ZUNA_3_0)) RegisterVersion3();
}

}  // namespace quiren::zuna
