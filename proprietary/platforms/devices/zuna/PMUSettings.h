#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace quiren::platforms {

// How ZUNA's performance monitoring unit (PMU) writes the values of its counters to memory.
enum class PMUMode : uint8_t { kNormal, kFlusher, kPerCommand };

// An event that is counted, such as "conv_work_cyc" of the module "CONV".
struct PMUCounterSetting {
  std::string moduleName;
  std::string eventName;
  uint16_t moduleCode;
  uint16_t eventCode;
};

struct PMUSettings {
  static constexpr uint32_t kMaxCounters = 14;

  bool enabled = false;
  PMUMode mode = PMUMode::kNormal;
  uint64_t maxRecordCount = 500;
  uint64_t outputBufferSize = 0;  // bytes
  std::vector<PMUCounterSetting> counterSettings = {};
};

// Returns the settings of the PMU for a sub-command. They are disabled unless the profiler wants
// the time of each operation. If they are enabled, the output buffer has room for `commands`
// records.
PMUSettings GetPMUSettings(uint64_t commands = 0);

// Adds the counters that `text` lists. "CONV:conv_work_cyc,0x19:0x3" lists two: each item is a
// module and an event that it counts, both by name or both by code. Items with unknown names, and
// all after the first 14, are skipped with a warning. Codes aren't checked.
void ParsePMUCounterSettings(PMUSettings& settings, const std::string& text);

// The PMU's settings, in the format in which ZUNA 3.0 reads them.
struct PMUConfigBlock {
  explicit PMUConfigBlock(const PMUSettings& settings);

  uint32_t outputBufferSize;
  PMUMode mode;
  uint8_t counterCount;
  uint16_t counters[PMUSettings::kMaxCounters + 1] = {};  // module << 8 | event
};
static_assert(sizeof(PMUConfigBlock) == 36);

}  // namespace quiren::platforms
