#include "proprietary/platforms/devices/img/Register.h"

#include "common/HwConfig.h"
#include "compiler/TargetRegistry.h"
#include "proprietary/backends/img/IMGTarget.h"
#include "proprietary/backends/img/ImgdnnBindings.h"
#include "proprietary/platforms/devices/img/IMGDevice.h"
#include "runtime/DeviceFactory.h"
#include "runtime/Runtime.h"

namespace quiren::img {

void Register() {
  using compiler::TargetId;
  if (!HwConfig::HasImg() || !ImgdnnBindings::Get().isLoaded) return;
  TargetRegistry::Get().Register(TargetId::IMG, [](TargetId::Kind, const CompilerOptions& options) {
    return std::make_unique<IMGTarget>(options);
  });
  RegisterDeviceFactory(TargetId::IMG, [](Runtime& runtime) {
    return std::make_unique<platforms::img::IMGDevice>(&runtime.GetSettings());
  });
}

}  // namespace quiren::img
