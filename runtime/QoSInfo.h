#pragma once

#include <cstddef>
#include <cstdint>
#include <map>
#include <vector>

namespace quiren {

// Tells how fast a device should run, and how long it ran. Each sub-command on the device has such
// a record, too. Drivers get the values of the sub-commands, not those of the device, so the
// runtime normally copies the device's values to the sub-commands before an inference. A boost
// value, normally from 0 to 100, says how far the device may raise its clock.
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

// Tells a device how fast to run one compiled result. The device can also write into it what it has
// measured in that run, such as the time.
//
// Normally, `subCommands` has one record, for the whole result. For a folded result, which consists
// of several compiled results, it has a record for each of them. But in the graphs of If and While
// layers, there is always only one record.
struct SubgraphQoSInfo {
  std::vector<SubCmdQoSInfo> subCommands;
};

// The values of QoSInfo::Preference, by which devices decide what to ask of their drivers. Each
// stands for one or two values of QuirenPreference in the C interface, which are named behind it.
// The numbers in QuirenPreference are different.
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
