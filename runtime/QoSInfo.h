#pragma once

#include <cstddef>
#include <cstdint>
#include <map>
#include <vector>

namespace quiren {

struct DeviceQoSInfo {
  uint64_t executionTime = 0;  // microseconds
  uint32_t suggestedTime = 0;
  uint32_t bandwidth = 0;
  uint8_t boostValue = 100;
  uint8_t maxBoostValue = 100;
  uint8_t minBoostValue = 100;
  uint8_t kind = 0;  // the target kind of a sub-command; unused for a device
};

using SubCmdQoSInfo = DeviceQoSInfo;

// The sub-commands of one compiled result. Devices read what they should do and write what they
// measured.
struct SubgraphQoSInfo {
  std::vector<SubCmdQoSInfo> subCommands;
};

// Quality of service of a network: what the caller asks for and what its inferences took.
struct QoSInfo {
  // Of the network and of every device.
  void SetBoostValue(uint8_t value);

  // Null when there is none.
  DeviceQoSInfo* GetDeviceQoS(uint8_t kind);
  DeviceQoSInfo& GetOrCreateDeviceQoS(uint8_t kind) { return devices[kind]; }
  SubgraphQoSInfo* GetSubgraphQoS(size_t index);

  uint64_t ExecTime = 0;  // nanoseconds
  uint32_t Bandwidth = 0;
  uint16_t Deadline = 0;   // milliseconds
  uint16_t AbortTime = 0;  // milliseconds
  uint8_t BoostValue = 100;
  uint8_t ExecBoostValue = 100;
  uint8_t BoostValueRange[2] = {100, 100};
  uint32_t ProcessId = 0;
  uint32_t DelayedPowerOffTime = 2000;  // milliseconds
  uint32_t PowerPolicy = 0;
  uint32_t ApplicationType = 0;
  uint8_t Priority = 10;
  uint8_t Preference = 0;
  std::map<uint8_t, DeviceQoSInfo> devices;  // by target kind
  std::vector<SubgraphQoSInfo> subgraphs;    // one for each result of the network's own graph
};

}  // namespace quiren
