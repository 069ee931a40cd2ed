#pragma once

#include <memory>

#include "proprietary/platforms/devices/vpu/DynamicShapes.h"

namespace quiren {
class Device;
class Runtime;
}  // namespace quiren

namespace quiren::platforms::vpu {

// Returns a device for version 3 of the VPU if this machine has that version, and otherwise one for
// version 2. Returns nullptr for version 3 if the machine can't use the second generation of
// Kolvex, the accelerators' driver system.
//
// `patcher` adapts commands to dynamic shapes. Without a patcher, only compiled results without
// dynamic shapes can run.
std::unique_ptr<Device> CreateVPUDevice(Runtime& runtime, LayerPatcher patcher = {});

}  // namespace quiren::platforms::vpu

namespace quiren::vpu {

// Registers the compile targets and the devices for the VPU, the chip's vision DSP, if the device
// configuration lists it. Without the second generation of Kolvex, there is no compile target for
// version 3 of the VPU.
void Register();

}  // namespace quiren::vpu
