#include "runtime/DeviceFactory.h"

#include <map>

namespace quiren {
namespace {

std::map<uint8_t, DeviceFactory>& Factories() {
  static std::map<uint8_t, DeviceFactory> factories;
  return factories;
}

}  // namespace

void RegisterDeviceFactory(uint8_t kind, DeviceFactory factory) {
  Factories()[kind] = std::move(factory);
}

const DeviceFactory* FindDeviceFactory(uint8_t kind) {
  const auto factory = Factories().find(kind);
  return factory == Factories().end() ? nullptr : &factory->second;
}

}  // namespace quiren
