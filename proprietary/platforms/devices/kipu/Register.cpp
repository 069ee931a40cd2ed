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

void Register() {
  if (!HwConfig::HasKipu()) return;
  TargetRegistry::Get().Register(TargetId::KIPU, KIPUTarget::Create);
  RegisterDeviceFactory(TargetId::KIPU, CreateKIPUDevice);
}

}  // namespace quiren::kipu
