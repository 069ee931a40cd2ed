#include "proprietary/platforms/devices/microp/Register.h"

#include "common/HwConfig.h"
#include "common/TargetId.h"
#include "proprietary/platforms/devices/microp/MicroPDevice.h"
#include "runtime/DeviceFactory.h"

namespace quiren::microp {

void Register() {
  if (!HwConfig::IsKolvexV1()) return;
  RegisterDeviceFactory(compiler::TargetId::KOLVEX_1_0,
                        platforms::kolvex::V1_0::MicroPDevice::Create);
}

}  // namespace quiren::microp
