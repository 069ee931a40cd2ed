#pragma once

#include <memory>

#include "proprietary/platforms/devices/vpu/DynamicShapes.h"

namespace quiren {
class Device;
class Runtime;
}  // namespace quiren

namespace quiren::platforms::vpu {

// The device for the machine's generation of the driver, or null. Without a patcher, results whose
// shapes are open don't run.
std::unique_ptr<Device> CreateVPUDevice(Runtime& runtime, LayerPatcher patcher = {});

}  // namespace quiren::platforms::vpu

namespace quiren::vpu {

// The vision DSP.
void Register();

}  // namespace quiren::vpu
