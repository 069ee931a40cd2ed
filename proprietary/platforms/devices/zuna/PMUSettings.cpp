#include "proprietary/platforms/devices/zuna/PMUSettings.h"

#include <llvm/ADT/StringExtras.h>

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
  if (!text.starts_with("0x")) return std::nullopt;
  uint32_t code = 0;
  for (const char digit : text.substr(2)) {
    if (!llvm::isHexDigit(digit)) return std::nullopt;
    code = code * 16 + llvm::hexDigitValue(digit);
  }
  return static_cast<uint16_t>(code);
}

}  // namespace

// Returns the settings for ZUNA's performance monitoring unit (PMU), which writes a record for each
// command that ZUNA runs. `commands` is the number of commands. The PMU is only enabled if
// operations are profiled.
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

// Returns the performance counter that `text` names, such as "CONV:conv_work_cyc" or "0x19:0x3": a
// module of ZUNA and an event that it counts, both by name or both by code. Returns std::nullopt
// and logs a warning if a name is unknown. Codes aren't checked.
static std::optional<PMUCounterSetting> ParseCounter(const std::string& text) {
  const std::vector<std::string> fields = util::Split(text, ":");
  const std::string moduleName = fields[0];
  const std::string eventName = fields.size() > 1 ? fields[1] : "";
  const std::optional<uint16_t> moduleCode = ParseCode(moduleName);
  const std::optional<uint16_t> eventCode = ParseCode(eventName);
  if (moduleCode && eventCode) {
    return PMUCounterSetting{moduleName, eventName, *moduleCode, *eventCode};
  }

  const std::optional<PMUModule> module = FindPMUModule(moduleName);
  if (!module) {
    LogWarning("Cannot find corresponding PMU module interface: {}", moduleName);
    return std::nullopt;
  }
  const auto event = module->FindEvent(eventName);
  if (event) return PMUCounterSetting{moduleName, eventName, module->code, *event};
  LogWarning("Cannot find corresponding PMU counter setting: {}:{}", moduleName, eventName);
  return std::nullopt;
}

// Adds the performance counters that `text` lists, separated by commas. Counters with unknown
// names, and all after the first 14, are skipped with a warning.
void ParsePMUCounterSettings(PMUSettings& settings, const std::string& text) {
  if (text.empty()) return;
  std::vector<std::string> items = util::Split(text, ",");
  if (items.size() > PMUSettings::kMaxCounters) {
    LogWarning("PMU only supports at most {} events.", PMUSettings::kMaxCounters);
    items.resize(PMUSettings::kMaxCounters);
  }
  for (const std::string& item : items) {
    const std::optional<PMUCounterSetting> counter = ParseCounter(item);
    if (counter) settings.counterSettings.push_back(*counter);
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
