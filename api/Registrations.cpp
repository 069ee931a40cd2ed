#include "api/Registrations.h"

#include "common/HwConfig.h"
#include "proprietary/platforms/devices/edma/Register.h"
#include "proprietary/platforms/devices/gpu/Register.h"
#include "proprietary/platforms/devices/img/Register.h"
#include "proprietary/platforms/devices/kipu/Register.h"
#include "proprietary/platforms/devices/kolvex/Register.h"
#include "proprietary/platforms/devices/microp/Register.h"
#include "proprietary/platforms/devices/neon/Register.h"
#include "proprietary/platforms/devices/qvm/Register.h"
#include "proprietary/platforms/devices/vpu/Register.h"
#include "proprietary/platforms/devices/zuna/Register.h"

namespace quiren {

// Registers the targets that networks can be compiled for, and the devices that run the compiled
// networks. Accelerators that this machine doesn't have are left out.
void RegisterAll() {
  HwConfig::EnsureDeviceTable();
  qvm::Register();
  neon::Register();
  gpu::Register();
  img::Register();
  kolvex::Register();
  microp::Register();
  zuna::Register();
  edma::Register();
  vpu::Register();
  kipu::Register();
}

namespace {

// Calls RegisterAll when the library is loaded.
[[maybe_unused]] const bool kRegistered = (RegisterAll(), true);

}  // namespace
}  // namespace quiren
