#include "proprietary/platforms/devices/neon/Register.h"

#include "common/HwConfig.h"
#include "compiler/TargetRegistry.h"
#include "proprietary/backends/neon/NEONTarget.h"
#include "proprietary/platforms/devices/neon/NEONDevice.h"
#include "runtime/DeviceFactory.h"
#include "runtime/Runtime.h"

namespace quiren::neon {

// Registers NEON, the CPU's vector unit, as a target for the compiler and as a device for the
// runtime. Both need its driver library.
void Register() {
  using compiler::TargetId;
  if (!HwConfig::HasNeon()) return;
  const NeonDriverLibrary* library = GetNeonDriverLibrary();
  if (!library) return;
  TargetRegistry::Get().Register(TargetId::NEON,
                                 [library](TargetId::Kind, const CompilerOptions& options) {
                                   return std::make_unique<NEONTarget>(options, *library);
                                 });
  RegisterDeviceFactory(TargetId::NEON, [library](Runtime& runtime) {
    return std::make_unique<platforms::neon::NEONDevice>(&runtime.GetSettings(), *library);
  });
}

}  // namespace quiren::neon
