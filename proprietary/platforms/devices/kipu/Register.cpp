#include "proprietary/platforms/devices/kipu/Register.h"

#include "common/HwConfig.h"
#include "compiler/TargetRegistry.h"
#include "proprietary/backends/kipu/KIPUTarget.h"
#include "proprietary/platforms/devices/kipu/KIPUDevice.h"
#include "runtime/DeviceFactory.h"

namespace quiren::kipu {

using compiler::TargetId;

static std::unique_ptr<Device> CreateKIPUDevice(Runtime& runtime) {
  using platforms::kipu_dev::KIPUDevice;
  const RuntimeSettings* settings = &runtime.GetSettings();
  if (!HwConfig::IsKolvexV2()) return std::make_unique<KIPUDevice>(settings, nullptr);
  if (!runtime.GetOrCreateDevice(TargetId::KOLVEX_2_0)) return nullptr;
  auto& engine = static_cast<platforms::KolvexEngineDevice::KolvexEngine&>(runtime.GetHostDevice());
  return std::make_unique<KIPUDevice>(settings, engine.GetSession());
}

// Creates the compile target for the KIPU. Returns nullptr if that fails, or if one of the
// libraries that run programs on the KIPU can't be used, because a network that was compiled for it
// couldn't run then.
static std::unique_ptr<compiler::Target> CreateKIPUTarget(TargetId::Kind kind,
                                                          const CompilerOptions& options) {
  const bool canRun =
      KIPUEngineBinding::Open(nullptr) && platforms::kipu_dev::KIPUPlayer::Open(nullptr);
  return canRun ? KIPUTarget::Create(kind, options) : nullptr;
}

void Register() {
  if (!HwConfig::HasKipu()) return;
  TargetRegistry::Get().Register(TargetId::KIPU, CreateKIPUTarget);
  RegisterDeviceFactory(TargetId::KIPU, CreateKIPUDevice);
}

}  // namespace quiren::kipu
