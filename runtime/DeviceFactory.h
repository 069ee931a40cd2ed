#pragma once

#include <cstdint>
#include <functional>
#include <memory>

namespace quiren {

class Device;
class Runtime;

// Creates a device. If this phone can't use it, for instance because the accelerators' driver
// system is missing, returns nullptr or a device that isn't valid (see Device::IsValid). A factory
// may ask the runtime for other devices and engines that the new device uses.
using DeviceFactory = std::function<std::unique_ptr<Device>(Runtime&)>;

// Sets how runtimes create their device for a target kind. This replaces an earlier factory for the
// same kind. Call it before the first runtime is created.
void RegisterDeviceFactory(uint8_t kind, DeviceFactory factory);

// Returns the factory for a target kind, or nullptr if none is registered.
const DeviceFactory* FindDeviceFactory(uint8_t kind);

}  // namespace quiren
