#include "runtime/QoSInfo.h"

namespace quiren {

void QoSInfo::SetBoostValue(uint8_t value) {
  BoostValue = value;
  for (auto& [kind, device] : devices) device.boostValue = value;
}

DeviceQoSInfo* QoSInfo::GetDeviceQoS(uint8_t kind) {
  const auto device = devices.find(kind);
  return device == devices.end() ? nullptr : &device->second;
}

SubgraphQoSInfo* QoSInfo::GetSubgraphQoS(size_t index) {
  return index < subgraphs.size() ? &subgraphs[index] : nullptr;
}

}  // namespace quiren
