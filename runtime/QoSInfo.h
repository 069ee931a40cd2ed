#pragma once

#include <cstddef>
#include <cstdint>
#include <map>
#include <vector>

namespace quiren {

// How fast a device should run, and how long it took. A boost value, from 0 to 100, says how far
// the device may raise its clock.
struct DeviceQoSInfo {
  uint64_t executionTime = 0;  // microseconds
  uint32_t suggestedTime = 0;  // passed on to the driver
  uint32_t bandwidth = 0;
  uint8_t boostValue = 100;
  uint8_t maxBoostValue = 100;
  uint8_t minBoostValue = 100;
  uint8_t kind = 0;  // the target kind of a sub-command; unused for a device
};

using SubCmdQoSInfo = DeviceQoSInfo;

// Tells a device how fast to run one compiled result, and takes what the device measures in that
// run. Most compiled results have a single sub-command. If a device runs several as one, there is a
// sub-command for each of them.
struct SubgraphQoSInfo {
  std::vector<SubCmdQoSInfo> subCommands;
};

// Quality of service of a network: how fast the caller wants it to run, and how much time and
// bandwidth its last inference took. Most values are passed on to the accelerators' driver.
struct QoSInfo {
  // Sets the boost value of the network and of all its devices.
  void SetBoostValue(uint8_t value);

  // Returns the record of the device with this target kind, or nullptr if there is none.
  DeviceQoSInfo* GetDeviceQoS(uint8_t kind);
  DeviceQoSInfo& GetOrCreateDeviceQoS(uint8_t kind) { return devices[kind]; }
  // Returns the record of the compiled result with this position, or nullptr if there is none.
  SubgraphQoSInfo* GetSubgraphQoS(size_t index);

  uint64_t ExecTime = 0;  // nanoseconds
  uint32_t Bandwidth = 0;
  uint16_t Deadline = 0;   // milliseconds
  uint16_t AbortTime = 0;  // milliseconds, 0 for no limit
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
