#pragma once

#include <cstddef>
#include <cstdint>
#include <map>
#include <vector>

namespace quiren {

// How fast a device should run, or a single sub-command on it, and how long that took. A boost
// value, normally from 0 to 100, says how far the device may raise its clock.
struct DeviceQoSInfo {
  uint64_t executionTime = 0;  // microseconds
  uint32_t suggestedTime = 0;  // drivers get that of a sub-command, not that of a device
  uint32_t bandwidth = 0;
  uint8_t boostValue = 100;
  uint8_t maxBoostValue = 100;
  uint8_t minBoostValue = 100;
  uint8_t kind = 0;  // the target kind of a sub-command; unused for a device
};

using SubCmdQoSInfo = DeviceQoSInfo;

// Tells a device how fast to run one compiled result, and takes what the device may measure in that
// run. Most compiled results have a single sub-command. If a device runs several as one, there is a
// sub-command for each of them, except in the graphs of If and While layers, where there is only
// one.
struct SubgraphQoSInfo {
  std::vector<SubCmdQoSInfo> subCommands;
};

// The values of QoSInfo::Preference, by which devices decide what to ask of their drivers. The
// values of QuirenPreference in the C interface are different. Behind each value here stand the
// names of those that it is used for.
enum DriverPreference : uint8_t {
  kFastAnswer = 0,  // QUIREN_PREFER_FAST_SINGLE_ANSWER
  kSavePower = 1,   // QUIREN_PREFER_LOW_POWER and QUIREN_PREFER_SUSTAINED_SPEED
  kTopSpeed = 2     // QUIREN_PREFER_TOP_SPEED
};

// Quality of service of a network: how fast the caller wants it to run, and how much time and
// bandwidth its last inference took, if HmpTimeInfo has summed that up. Most values are passed on
// to the accelerators' driver.
struct QoSInfo {
  // Sets the boost value of the network and of all records in `devices`.
  void SetBoostValue(uint8_t value);

  // Returns the record of the device with this target kind, or nullptr if there is none.
  DeviceQoSInfo* GetDeviceQoS(uint8_t kind);
  DeviceQoSInfo& GetOrCreateDeviceQoS(uint8_t kind) { return devices[kind]; }
  // Returns the record of the compiled result with this position in the network's main graph, or
  // nullptr if there is none. The graphs of If and While layers have no records here.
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
  uint8_t Preference = kFastAnswer;          // a DriverPreference
  std::map<uint8_t, DeviceQoSInfo> devices;  // by target kind
  std::vector<SubgraphQoSInfo> subgraphs;    // one for each result of the network's own graph
};

}  // namespace quiren
