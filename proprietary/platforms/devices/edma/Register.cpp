#include "proprietary/platforms/devices/edma/Register.h"

#include "proprietary/platforms/devices/edma/EDMADevice.h"
#include "runtime/DeviceFactory.h"

namespace quiren::edma {

void Register() {
  using compiler::TargetId;
  using platforms::CreateEngineDevice;
  namespace devices = platforms::edma_linux;
  if (HwConfig::HasEdma20()) {
    RegisterDeviceFactory(TargetId::EDMA_2_0, CreateEngineDevice<devices::V2_0::EDMADevice>);
  }
  if (HwConfig::HasEdma30()) {
    RegisterDeviceFactory(TargetId::EDMA_3_0, CreateEngineDevice<devices::V3_0::EDMADevice>);
  }
}

}  // namespace quiren::edma
