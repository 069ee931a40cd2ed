/*
 * Enters two factories under the same target id, one that makes the compile target from compiler
 * options and one that makes the device for a runtime.
 */
#include "proprietary/platforms/devices/qvm/Register.h"

#include "compiler/TargetRegistry.h"
#include "proprietary/backends/qvm/QVMTarget.h"
#include "proprietary/platforms/devices/qvm/QVMDevice.h"
#include "runtime/DeviceFactory.h"
#include "runtime/Runtime.h"

namespace quiren::qvm {

void Register() {
  using compiler::TargetId;
  TargetRegistry::Get().Register(TargetId::QVM, [](TargetId::Kind, const CompilerOptions& options) {
    return std::make_unique<QVMTarget>(options);
  });
  // The device keeps this reference to run the graphs of If and While nodes, so the runtime must
  // outlive it.
  RegisterDeviceFactory(TargetId::QVM, [](Runtime& runtime) {
    return std::make_unique<platforms::qvm::QVMDevice>(runtime);
  });
}

}  // namespace quiren::qvm
