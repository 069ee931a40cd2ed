#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "qir/serialization/OpOriginMap.h"

namespace quiren::platforms::zuna_linux {

// What the performance monitoring unit (PMU) of one ZUNA core wrote during a run. The PMU treats
// each batch of commands as one command.
struct PMURecords {
  uint32_t index;                   // of the core
  std::span<const uint8_t> header;  // 8 bytes: ticks per millisecond, and the records' format
  std::span<const uint8_t> output;  // a record for each command, with the values of its counters
};

// Tells the profiler how long the operations of a subgraph took on each core. `origins` has the
// operations that each command was made for, and `subgraph` is the subgraph's number in the report,
// such as "0-2".
void ReportOperations(std::span<const PMURecords> cores, const OpOriginMap& origins,
                      std::string_view subgraph);

}  // namespace quiren::platforms::zuna_linux
