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
    std::optional<uint16_t> module = ParseCode(fields[0]), event = ParseCode(fields[1]);
    if (!module || !event) {
      const std::optional<PMUModule> named = FindPMUModule(fields[0]);
      if (!named) {
        LogWarning("Cannot find corresponding PMU module interface: {}", fields[0]);
        continue;
      }
      module = named->code;
      event = named->FindEvent(fields[1]);
      if (!event) {
        LogWarning("Cannot find corresponding PMU counter setting: {}:{}", fields[0], fields[1]);
        continue;
      }
    }
    settings.counterSettings.push_back({fields[0], fields[1], *module, *event});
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
