#pragma once

#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>

#include "common/HwConfig.h"

namespace quiren::test {

// Simulates a machine with these accelerators, until the end of the scope. Call RegisterAll
// afterwards, so that the compiler knows them:
//
//   const Machine machine(R"({"devices": {"NEON": {}, "GPU": {}}})");
//   RegisterAll();
class Machine {
 public:
  explicit Machine(const std::string& configuration)
      : path_(std::filesystem::temp_directory_path() /
              ("machine" + std::to_string(getpid()) + ".json")) {
    std::ofstream(path_) << configuration;
    setenv("QUIREN_HOST_DEVICES", path_.c_str(), 1);
    HwConfig::LoadDeviceConfiguration();
  }
  ~Machine() {
    std::filesystem::remove(path_);
    unsetenv("QUIREN_HOST_DEVICES");
    HwConfig::LoadDeviceConfiguration();
  }

 private:
  std::string path_;
};

// Sets an environment variable until the end of the scope.
class Variable {
 public:
  Variable(const char* name, const char* value) : name_(name) { setenv(name, value, 1); }
  ~Variable() { unsetenv(name_); }

 private:
  const char* name_;
};

}  // namespace quiren::test
