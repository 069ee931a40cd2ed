#pragma once

#include <atomic>
#include <cstdint>

#include "quiren/quiren.h"

namespace quiren {

struct QoSInfo;

// What the caller of a compilation asks of the accelerators. Each inference hands it to the
// runtime's QoSInfo.
struct QoSHints {
  // Any preference but low power asks for full speed, until an execution says otherwise.
  void SetPreference(int32_t value) {
    preference = value;
    boostHint = value != QUIREN_PREFER_LOW_POWER ? 100 : 0;
  }
  // A negative value changes nothing.
  void SetPriority(int32_t value) {
    if (value < 0) return;
    priorityLevel = value == QUIREN_PRIORITY_LOW ? 20 : value == QUIREN_PRIORITY_HIGH ? 0 : 10;
  }

  // Before an inference.
  void Apply(QoSInfo& qos) const;
  // After it, whatever came of it.
  void PrintQoSInfo(const QoSInfo& qos) const;

  int32_t preference = QUIREN_PREFER_FAST_SINGLE_ANSWER;
  int32_t priorityLevel = 10;          // 0 goes first
  std::atomic<uint8_t> boostHint = 0;  // percent; executions on several threads may set it
  bool showReport = false;             // after each inference
};

}  // namespace quiren
