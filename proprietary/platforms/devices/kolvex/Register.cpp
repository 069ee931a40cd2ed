#include "proprietary/platforms/devices/kolvex/Register.h"

#include "common/HwConfig.h"
#include "common/TargetId.h"
#include "proprietary/platforms/devices/kolvex/KolvexDevice.h"
#include "runtime/DeviceFactory.h"

namespace quiren::kolvex {

void Register() {
  if (!HwConfig::IsKolvexV2()) return;
  RegisterDeviceFactory(compiler::TargetId::KOLVEX_2_0,
                        platforms::kolvex::V2_0::KolvexDevice::Create);
}

}  // namespace quiren::kolvex
