#pragma once

#include <cstdint>
#include <functional>
#include <memory>

namespace quiren {

class Device;
class Runtime;

// Null when there is no such device after all. It may ask the runtime for the devices and engines
// that the new device builds on.
using DeviceFactory = std::function<std::unique_ptr<Device>(Runtime&)>;

// Says how a runtime makes its device for a target kind. The last factory of a kind holds. To be
// called before the first runtime exists.
void RegisterDeviceFactory(uint8_t kind, DeviceFactory factory);

// Null when the kind has none.
const DeviceFactory* FindDeviceFactory(uint8_t kind);

}  // namespace quiren
