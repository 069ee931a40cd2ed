#pragma once

#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>

#include "common/Profiler.h"
#include "host/platform/Properties.h"

namespace quiren::test {

// Turns the profiler on until the end of the scope, and reads its report. `timesOperations`: the
// report has the time of each operation, too.
class ProfileLog {
 public:
  explicit ProfileLog(bool timesOperations = true) {
    host::SetSystemProperty("debug.quiren.runtime.EnableProfiler", "true");
    host::SetSystemProperty("debug.quiren.runtime.ProfilerLogPath", path_);
    if (timesOperations) host::SetSystemProperty("debug.quiren.runtime.PerOpProfile", "true");
    util::Profiler::ReadSettings();
  }
  ~ProfileLog() {
    std::filesystem::remove(path_);
    host::ResetSystemProperties();
    util::Profiler::ReadSettings();
  }

  // Returns the report. A runtime writes its part when it is destroyed.
  std::string Read() const {
    std::ifstream file(path_);
    return {std::istreambuf_iterator<char>(file), {}};
  }

 private:
  const std::string path_ =
      std::filesystem::temp_directory_path() / ("profile" + std::to_string(getpid()));
};

}  // namespace quiren::test
