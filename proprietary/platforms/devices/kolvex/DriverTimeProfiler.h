#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace quiren::platforms::kolvex {

// Tells the profiler how long the driver was busy with a command, and how long the accelerator
// itself was. `function` and `label` name the command in the profiler's report.
void RecordDriverTimes(std::string_view function, std::string_view label, double driverMilliseconds,
                       double ipMilliseconds);

// Tells the profiler what the kernel driver has measured for the commands of one accelerator, whose
// name the report begins with.
class DriverTimeProfiler {
 public:
  explicit DriverTimeProfiler(std::string name = "ZUNA") : name_(std::move(name)) {}
  virtual ~DriverTimeProfiler() = default;

  // Like RecordDriverTimes, for a command of a subgraph. `suffix` says what the command did.
  virtual void Record(std::string_view suffix, uint32_t subgraph, uint32_t command,
                      double driverMilliseconds, double ipMilliseconds);

 private:
  std::string name_;
};

}  // namespace quiren::platforms::kolvex
