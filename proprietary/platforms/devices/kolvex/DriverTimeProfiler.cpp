/*
 * Turns each measurement into two profiler entries, driver time and accelerator time, which share
 * function and label and differ in their title.
 */
#include "proprietary/platforms/devices/kolvex/DriverTimeProfiler.h"

#include <fmt/core.h>

#include "common/Profiler.h"

namespace quiren::platforms::kolvex {

void RecordDriverTimes(std::string_view function, std::string_view label, double driverMilliseconds,
                       double ipMilliseconds) {
  util::Profiler::RecordElapsed(
      driverMilliseconds,
      {function, label, "Kolvex Driver Execution Time (LEVEL 3)", /*per_inference=*/true});
  util::Profiler::RecordElapsed(
      ipMilliseconds, {function, label, "Kolvex IP Time (LEVEL 4)", /*per_inference=*/true});
}

void DriverTimeProfiler::Record(std::string_view suffix, uint32_t subgraph, uint32_t command,
                                double driverMilliseconds, double ipMilliseconds) {
  // Name "ZUNA", subgraph 2 and command 5 give "ZUNAexe#2#5", so parts of one sub-command that
  // begin at different commands stay distinct.
  const std::string function = fmt::format("{}exe#{}#{}", name_, subgraph, command);
  // Without a suffix, the label keeps its trailing space: "ZUNA - subgraph#2 ".
  const std::string label = fmt::format("{} - subgraph#{} {}", name_, subgraph, suffix);
  RecordDriverTimes(function, label, driverMilliseconds, ipMilliseconds);
}

}  // namespace quiren::platforms::kolvex
