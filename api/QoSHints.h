#pragma once

#include <atomic>
#include <cstdint>

#include "quiren/quiren.h"

namespace quiren {

struct QoSInfo;

// How fast and how urgent a compilation's inferences should be. QoS stands for quality of service.
struct QoSHints {
  // Takes a QuirenPreference. QUIREN_PREFER_LOW_POWER sets `boostHint` to 0, which stands for no
  // hint. The other preferences set it to 100 %. QuirenExecution_setBoostHint can change
  // `boostHint` later, but QUIREN_PREFER_FAST_SINGLE_ANSWER and QUIREN_PREFER_TOP_SPEED always ask
  // for 100 %.
  void SetPreference(int32_t value) {
    preference = value;
    boostHint = value != QUIREN_PREFER_LOW_POWER ? kFullBoost : 0;
  }
  // Takes a QuirenPriority. A negative value changes nothing.
  void SetPriority(int32_t value) {
    if (value < 0) return;
    priorityLevel = value == QUIREN_PRIORITY_LOW    ? kLowPriority
                    : value == QUIREN_PRIORITY_HIGH ? kHighPriority
                                                    : kMediumPriority;
  }

  // Writes the hints into `qos`, the runtime's record. Call this before each inference.
  void Apply(QoSInfo& qos) const;
  // Logs `qos` if `showReport` is set.
  void PrintQoSInfo(const QoSInfo& qos) const;

  static constexpr uint8_t kFullBoost = 100;  // percent

  // The priority levels of the accelerators' driver. The smallest number is the most urgent.
  static constexpr int32_t kHighPriority = 0;
  static constexpr int32_t kMediumPriority = 10;
  static constexpr int32_t kLowPriority = 20;

  int32_t preference = QUIREN_PREFER_FAST_SINGLE_ANSWER;
  int32_t priorityLevel = kMediumPriority;
  // How far accelerators should raise their clocks, in percent. 0 stands for no hint: then
  // QoSInfo::BoostValue keeps its value, which is 100 at first. Atomic, because executions on
  // several threads may set the hint.
  std::atomic<uint8_t> boostHint = 0;
  bool showReport = false;
};

}  // namespace quiren
