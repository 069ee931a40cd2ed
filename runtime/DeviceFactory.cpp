#include "runtime/DeviceFactory.h"

#include <map>

namespace quiren {
namespace {

std::map<uint8_t, DeviceFactory>& GetFactories() {
  // Never destroyed, since other threads may still load networks while the process ends.
  static auto& factories = *new std::map<uint8_t, DeviceFactory>;
  return factories;
}

}  // namespace

void RegisterDeviceFactory(uint8_t kind, DeviceFactory factory) {
  GetFactories()[kind] = std::move(factory);
}

const DeviceFactory* FindDeviceFactory(uint8_t kind) {
  const auto factory = GetFactories().find(kind);
  return factory == GetFactories().end() ? nullptr : &factory->second;
}

}  // namespace quiren
