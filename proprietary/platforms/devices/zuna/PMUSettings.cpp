#include "proprietary/platforms/devices/zuna/PMUSettings.h"

#include <algorithm>
#include <optional>

#include "common/Log.h"
#include "common/Profiler.h"
#include "common/Split.h"
#include "proprietary/platforms/devices/zuna/PMUEvents.h"

namespace quiren::platforms {
namespace {

// Returns the low 16 bits of a hexadecimal number like "0x18", or std::nullopt for any other text.
std::optional<uint16_t> ParseCode(std::string_view text) {
  constexpr std::string_view kDigits = "0123456789abcdefABCDEF";
  if (!text.starts_with("0x") || text.find_first_not_of(kDigits, 2) != std::string_view::npos) {
    return std::nullopt;
  }
  uint32_t code = 0;
  for (const char digit : text.substr(2)) {
    const size_t position = kDigits.find(digit);
    code = code << 4 | (position < 16 ? position : position - 6);  // "A" has the value of "a"
  }
  return static_cast<uint16_t>(code);
}

}  // namespace

// Returns the settings for ZUNA's performance monitoring unit (PMU), which writes a record for each
// command that ZUNA runs. `commands` is the number of commands. The PMU is only enabled if the
// caller wants to know how long single operations take.
PMUSettings GetPMUSettings(uint64_t commands) {
  constexpr const char* kCounters = "";  // none: the report only needs the cycles in each record
  constexpr uint64_t kHeaderSize = 8, kRecordSize = 56, kLargestRecordSize = 64;
  PMUSettings settings{.enabled = IsPerOpProfileEnabled()};
  if (!settings.enabled) return settings;
  ParsePMUCounterSettings(settings, kCounters);
  settings.mode = PMUMode::kFlusher;
  settings.outputBufferSize =
      std::max(kHeaderSize + kRecordSize * settings.maxRecordCount, kLargestRecordSize * commands);
  return settings;
}

// Adds the performance counters that `text` lists. "CONV:conv_work_cyc,0x19:0x3" lists two: each
// item is a module of ZUNA and an event that it counts, both by name or both by code. Items that
// don't exist, and all after the first 14, are skipped with a warning.
void ParsePMUCounterSettings(PMUSettings& settings, const std::string& text) {
  if (text.empty()) return;
  std::vector<std::string> items = util::Split(text, ",");
  if (items.size() > PMUSettings::kMaxCounters) {
    LogWarning("PMU only supports at most {} events.", PMUSettings::kMaxCounters);
    items.resize(PMUSettings::kMaxCounters);
  }
  for (const std::string& item : items) {
    std::vector<std::string> fields = util::Split(item, ":");
    fields.resize(std::max<size_t>(fields.size(), 2));
    const std::string &moduleName = fields[0], &eventName = fields[1];

    // Two codes are used as they are. Otherwise look up both names.
    std::optional<uint16_t> moduleCode = ParseCode(moduleName), eventCode = ParseCode(eventName);
    const bool areCodes = moduleCode && eventCode;
    if (!areCodes) {
      const std::optional<PMUModule> module = FindPMUModule(moduleName);
      if (!module) {
        LogWarning("Cannot find corresponding PMU module interface: {}", moduleName);
        continue;
      }
      moduleCode = module->code;
      eventCode = module->FindEvent(eventName);
      if (!eventCode) {
        LogWarning("Cannot find corresponding PMU counter setting: {}:{}", moduleName, eventName);
        continue;
      }
    }
    settings.counterSettings.push_back({moduleName, eventName, *moduleCode, *eventCode});
  }
}

PMUConfigBlock::PMUConfigBlock(const PMUSettings& settings)
    : outputBufferSize(static_cast<uint32_t>(settings.outputBufferSize)),
      mode(settings.mode),
      counterCount(std::min<size_t>(settings.counterSettings.size(), PMUSettings::kMaxCounters)) {
  for (size_t i = 0; i < counterCount; ++i) {
    const PMUCounterSetting& counter = settings.counterSettings[i];
    counters[i] = static_cast<uint16_t>(counter.moduleCode << 8 | (counter.eventCode & 0xFF));
  }
}

}  // namespace quiren::platforms
