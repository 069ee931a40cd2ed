#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace quiren::platforms {

// When ZUNA writes down what its counters say.
enum class PMUMode : uint8_t { kNormal, kFlusher, kPerCommand };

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

// What a sub-command with so many commands is counted by: nothing, unless operations are profiled.
PMUSettings GetPMUSettings(uint64_t commands = 0);

// Adds the counters that a text like "CONV:conv_work_cyc,0x19:0x3" names.
void ParsePMUCounterSettings(PMUSettings& settings, const std::string& text);

// The settings as ZUNA 3.0 reads them.
struct PMUConfigBlock {
  explicit PMUConfigBlock(const PMUSettings& settings);

  uint32_t outputBufferSize;
  PMUMode mode;
  uint8_t counterCount;
  uint16_t counters[PMUSettings::kMaxCounters + 1] = {};  // module and event, a byte each
};
static_assert(sizeof(PMUConfigBlock) == 36);

}  // namespace quiren::platforms
