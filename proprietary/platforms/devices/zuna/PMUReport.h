#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "qir/serialization/OpOriginMap.h"

namespace quiren::platforms::zuna_linux {

// What the performance monitoring unit (PMU) of one ZUNA core wrote during a run.
struct PMURecords {
  uint32_t core;
  std::span<const uint8_t> header;  // 8 bytes: the clock's speed, and how long a record is
  std::span<const uint8_t> output;  // one record for each command
};

// Tells the profiler how long each operation of the model took. `run` is a name for the run, by
// which the report tells it apart from others.
void ReportOperations(std::span<const PMURecords> cores, const OpOriginMap& origins,
                      std::string_view run);

}  // namespace quiren::platforms::zuna_linux
