#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace quiren::platforms::kolvex {

// Enters in the profiler how long a command kept the driver, and how long the hardware block
// itself.
void RecordDriverTimes(std::string_view function, std::string_view label, double driverMilliseconds,
                       double ipMilliseconds);

// Enters in the profiler what the accelerator system's driver has measured.
class DriverTimeProfiler {
 public:
  explicit DriverTimeProfiler(std::string name = "ZUNA") : name_(std::move(name)) {}
  virtual ~DriverTimeProfiler() = default;

  // How long a command kept the driver, and how long the hardware block itself. The suffix says
  // what the command did.
  virtual void Record(std::string_view suffix, uint32_t subgraph, uint32_t command,
                      double driverMilliseconds, double ipMilliseconds);

 private:
  std::string name_;
};

}  // namespace quiren::platforms::kolvex
