#include "api/QoSHints.h"

#include <fmt/format.h>

#include <iterator>
#include <new>

#include "common/Log.h"
#include "common/TargetId.h"
#include "runtime/QoSInfo.h"

namespace quiren {
namespace {

// The values that the accelerators' driver gets for a QuirenPreference.
struct PowerMode {
  DriverPreference preference;
  uint8_t powerPolicy;
  bool atFullSpeed;  // if true, the boost value is 100 %, whatever boost hint the caller gave
};
constexpr PowerMode kPowerModes[] = {
    {kSavePower, 3, false},  // QUIREN_PREFER_LOW_POWER
    {kFastAnswer, 2, true},  // QUIREN_PREFER_FAST_SINGLE_ANSWER
    {kSavePower, 1, false},  // QUIREN_PREFER_SUSTAINED_SPEED
    {kTopSpeed, 2, true},    // QUIREN_PREFER_TOP_SPEED
};

// Appends the measurements of a device or of a sub-command to `text`.
void AppendMeasurements(std::string& text, const DeviceQoSInfo& qos) {
  fmt::format_to(std::back_inserter(text),
                 "suggested time = {}, execution time = {}, boost value = {}, max boost value = "
                 "{}, min boost value = {}, bandwidth = {}]\n",
                 qos.suggestedTime, qos.executionTime, qos.boostValue, qos.maxBoostValue,
                 qos.minBoostValue, qos.bandwidth);
}

}  // namespace

// Writes into `qos` how urgent the next inference is, and how far accelerators may raise their
// clocks for it (the boost value). The runtime passes these values on to the accelerators' driver.
void QoSHints::Apply(QoSInfo& qos) const {
  qos.Priority = static_cast<uint8_t>(priorityLevel);
  const bool isKnownPreference = static_cast<size_t>(preference) < std::size(kPowerModes);
  if (!isKnownPreference) return;

  const PowerMode& mode = kPowerModes[preference];
  qos.Preference = mode.preference;
  qos.PowerPolicy = mode.powerPolicy;

  // At full speed, `boostHint` doesn't count, and the deadline stays as it is.
  if (mode.atFullSpeed) {
    qos.SetBoostValue(kFullBoost);
    return;
  }

  // `boostHint` is the new boost value. But 0 stands for no hint: then `qos` keeps its boost value.
  // In both cases, the devices need it again: after each inference, HmpTimeInfo::CollectQoSData
  // replaces theirs by what they have measured, rounded down. So it would sink further each time.
  const uint8_t hint = boostHint;
  qos.SetBoostValue(hint != 0 ? hint : qos.BoostValue);

  // High priority also sets the deadline to 0. This line isn't reached at full speed.
  if (priorityLevel == kHighPriority) qos.Deadline = 0;
}

// Logs how fast accelerators were asked to run the last inference, and what they have measured so
// far for each piece of work ("sub-command"). Also logs sums for each device and for the whole
// network, such as `qos.ExecTime`. These aren't the sums of the last inference yet, because
// HmpTimeInfo::CollectQoSData updates them only after this call, if at all.
void QoSHints::PrintQoSInfo(const QoSInfo& qos) const try {
  if (!showReport) return;
  using compiler::TargetId;
  std::string text = "\n================ Model QoSInfo ================\n";
  const auto add = [&text]<typename... Args>(fmt::format_string<Args...> format, Args&&... args) {
    fmt::format_to(std::back_inserter(text), format, std::forward<Args>(args)...);
  };
  add("Preference = {}\n", qos.Preference);
  add("PowerPolicy = {}\n", qos.PowerPolicy);
  add("ApplicationType = {}\n", qos.ApplicationType);
  add("BoostValue = {}\n", qos.BoostValue);
  add("BoostValueRange = {} ~ {}\n", qos.BoostValueRange[0], qos.BoostValueRange[1]);
  add("Priority = {}\n", qos.Priority);
  add("ExecTime = {} ns\n", qos.ExecTime);
  add("ExecBoostValue = {}\n", qos.ExecBoostValue);
  add("Bandwidth = {} MS/s\n", qos.Bandwidth);
  add("Deadline = {} ms\n", qos.Deadline);
  add("AbortTime = {} ms\n", qos.AbortTime);
  add("DelayedPowerOffTime = {} ms\n", qos.DelayedPowerOffTime);

  add("============= Sub-command QoSInfo ==============\n");
  add("numSubgraph = {}\n", qos.subgraphs.size());
  for (size_t i = 0; i < qos.subgraphs.size(); ++i) {
    const auto& commands = qos.subgraphs[i].subCommands;
    add("subgraph[{}]->GetNumSubCmd() = {}\n", i, commands.size());
    for (size_t j = 0; j < commands.size(); ++j) {
      add("sub-command[{}] = [kind = {}, ", j, TargetId::KindName(commands[j].kind));
      AppendMeasurements(text, commands[j]);
    }
  }

  add("=============== Device QoSInfo ================\n");
  for (const auto& [kind, device] : qos.devices) {
    add("Device {} = [", TargetId::KindName(kind));
    AppendMeasurements(text, device);
  }
  LogInfo("{}", text);
} catch (const std::bad_alloc&) {
  // There isn't enough memory to write the text. Ignore that: the inference doesn't need it.
}

}  // namespace quiren
