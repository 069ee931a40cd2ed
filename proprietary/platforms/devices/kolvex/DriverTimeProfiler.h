#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace quiren::platforms::kolvex {

// Tells the profiler how long Kolvex's driver was busy with a command, and how long the accelerator
// itself worked (its IP time). `function` and `label` name the command in the profiler's report.
void RecordDriverTimes(std::string_view function, std::string_view label, double driverMilliseconds,
                       double ipMilliseconds);

// Tells the profiler what the kernel driver has measured for single commands of an accelerator. In
// the report, the names of these commands begin with `name`.
class DriverTimeProfiler {
 public:
  explicit DriverTimeProfiler(std::string name = "ZUNA") : name_(std::move(name)) {}
  virtual ~DriverTimeProfiler() = default;

  // Records the times of one command, whose number is `command`, in the compiled result number
  // `subgraph`. `suffix` says which operations of the network the command has computed.
  virtual void Record(std::string_view suffix, uint32_t subgraph, uint32_t command,
                      double driverMilliseconds, double ipMilliseconds);

 private:
  std::string name_;
};

}  // namespace quiren::platforms::kolvex
