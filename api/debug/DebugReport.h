#pragma once

#include <cstdint>
#include <fstream>
#include <span>
#include <string>

#include "api/debug/DebugConfig.h"

namespace quiren {

// The bytes as three decimal digits each: "007 128 255 ".
std::string FormatBytes(std::span<const uint8_t> bytes);

// What a debug run leaves for people: a folder of its own with "summary.html", a table of layers
// with links to their results, and with "config.json", a DebugConfig. All that was written stays
// when the process ends before the run does. A file that can't be written leaves a line in the log.
class DebugReport {
 public:
  // The folder is named after the time, in the directory, which ends in a slash.
  DebugReport(const std::string& directory, const DebugConfig& config);
  ~DebugReport();
  DebugReport(const DebugReport&) = delete;
  DebugReport& operator=(const DebugReport&) = delete;

  struct Row {
    std::string label;
    std::string layerName;
    std::string target;
    bool isUnsupported = false;  // on the target that the configuration wants
  };
  void BeginRow(const Row& row);
  void AddResult(const Row& row, uint32_t index, std::span<const uint8_t> bytes);

  // Ends the table: this layer could not be run.
  void AddFailure(const std::string& label, const std::string& layerName,
                  const std::string& reason);

  void AddLayerConfig(uint32_t index, const std::string& layerName, const std::string& target);

 private:
  const bool isBinary_;
  std::string path_;
  std::ofstream summary_;
  std::ofstream config_;
  bool hasLayerConfigs_ = false;
};

}  // namespace quiren
