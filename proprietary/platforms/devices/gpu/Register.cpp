#include "proprietary/platforms/devices/gpu/Register.h"

#include "common/HwConfig.h"
#include "compiler/TargetRegistry.h"
#include "proprietary/backends/gpu/ArmnnLibManager.h"
#include "proprietary/backends/gpu/GPUTarget.h"
#include "proprietary/platforms/devices/gpu/GPUDevice.h"
#include "proprietary/platforms/devices/null/NullDevice.h"
#include "runtime/DeviceFactory.h"
#include "runtime/Runtime.h"

namespace quiren::gpu {

// Registers the GPU as a target for the compiler and as a device for the runtime. The device only
// needs the library that replays GPU commands. Without it, a NullDevice is registered, which
// refuses every network. The target also needs the library that makes these commands.
void Register() {
  using compiler::TargetId;
  if (!HwConfig::HasGpu()) return;
  const bool hasCommandLists = VexlLibManager::GetInstance();
  if (hasCommandLists && ArmnnLibManager::GetInstance()) {
    TargetRegistry::Get().Register(TargetId::GPU,
                                   [](TargetId::Kind, const CompilerOptions& options) {
                                     return std::make_unique<GPUTarget>(options);
                                   });
  }
  RegisterDeviceFactory(TargetId::GPU, [=](Runtime& runtime) -> std::unique_ptr<Device> {
    if (!hasCommandLists) {
      return std::make_unique<platforms::null::NullDevice>(&runtime.GetSettings());
    }
    return std::make_unique<platforms::gpu::GPUDevice>(&runtime.GetSettings(),
                                                       runtime.GetOptions());
  });
}

}  // namespace quiren::gpu
