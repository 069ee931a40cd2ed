#include "proprietary/platforms/devices/kolvex/DriverTimeProfiler.h"

#include <fmt/core.h>

#include "common/Profiler.h"

namespace quiren::platforms::kolvex {

void DriverTimeProfiler::Record(std::string_view suffix, uint32_t subgraph, uint32_t command,
                                double driverMilliseconds, double ipMilliseconds) {
  const std::string function = fmt::format("{}exe#{}#{}", name_, subgraph, command);
  const std::string label = fmt::format("{} - subgraph#{} {}", name_, subgraph, suffix);
  util::Profiler::RecordElapsed(driverMilliseconds,
                                {function, label, "Kolvex Driver Execution Time (LEVEL 3)"});
  util::Profiler::RecordElapsed(ipMilliseconds, {function, label, "Kolvex IP Time (LEVEL 4)"});
}

}  // namespace quiren::platforms::kolvex
