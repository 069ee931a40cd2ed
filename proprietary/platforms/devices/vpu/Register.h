#pragma once

#include <memory>

#include "proprietary/platforms/devices/vpu/DynamicShapes.h"

namespace quiren {
class Device;
class Runtime;
}  // namespace quiren

namespace quiren::platforms::vpu {

// Returns a device for the generation of the VPU's driver that this machine has. Returns nullptr if
// that is the third one and the machine lacks the second accelerator system, without which it can't
// be used. Results with dynamic shapes need the patcher.
std::unique_ptr<Device> CreateVPUDevice(Runtime& runtime, LayerPatcher patcher = {});

}  // namespace quiren::platforms::vpu

namespace quiren::vpu {

// Registers the compile targets and the devices for the VPU, the chip's vision DSP, if the device
// configuration lists it.
void Register();

}  // namespace quiren::vpu
