#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace quiren::platforms::kolvex {

// Tells the profiler how long Kolvex's driver was busy with a sub-command, or a part of it, and how
// long the accelerator itself worked (its IP time). `function` and `label` name this work in the
// profiler's report.
void RecordDriverTimes(std::string_view function, std::string_view label, double driverMilliseconds,
                       double ipMilliseconds);

// Tells the profiler how long sub-commands of an accelerator took, or parts of them. In the report,
// their names begin with `name`.
class DriverTimeProfiler {
 public:
  explicit DriverTimeProfiler(std::string name = "ZUNA") : name_(std::move(name)) {}
  virtual ~DriverTimeProfiler() = default;

  // Records the times of a sub-command, or of a part of it that begins with the accelerator's
  // command number `command`. `subgraph` is the sub-command's number in the report. `suffix` says
  // which operations of the network were computed, or is empty.
  virtual void Record(std::string_view suffix, uint32_t subgraph, uint32_t command,
                      double driverMilliseconds, double ipMilliseconds);

 private:
  std::string name_;
};

}  // namespace quiren::platforms::kolvex
