#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "qir/serialization/OpOriginMap.h"

namespace quiren::platforms::zuna_linux {

// What the counters of one core wrote during a run.
struct PMURecords {
  uint32_t core;
  std::span<const uint8_t> header;  // 8 bytes
  std::span<const uint8_t> output;
};

// Enters in the profiler how long each operation took. `run` tells the run apart from others.
void ReportOperations(std::span<const PMURecords> cores, const OpOriginMap& origins,
                      std::string_view run);

}  // namespace quiren::platforms::zuna_linux
