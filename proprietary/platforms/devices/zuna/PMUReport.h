#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "qir/serialization/OpOriginMap.h"

namespace quiren::platforms::zuna_linux {

// What the performance monitoring unit (PMU) of one ZUNA core wrote during a run.
struct PMURecords {
  uint32_t index;                   // of the core
  std::span<const uint8_t> header;  // 8 bytes: the clock's speed, and the number of counters
  std::span<const uint8_t> output;  // a record for each command, with the values of its counters
};

// Tells the profiler how long each operation of the model took on each core. `origins` has the
// operations that each command was made for, and `run` is the subgraph's number in the report, such
// as "0-2".
void ReportOperations(std::span<const PMURecords> cores, const OpOriginMap& origins,
                      std::string_view run);

}  // namespace quiren::platforms::zuna_linux
