#pragma once

#include <cstdint>
#include <fstream>
#include <span>
#include <string>

#include "api/debug/DebugConfig.h"

namespace quiren {

// Returns each byte as three decimal digits and a space: "007 128 255 ".
std::string FormatBytes(std::span<const uint8_t> bytes);

// Writes the report of a debug run, into a folder of its own:
//
//   summary.html  a table of all layers, with links to their results
//   result/       the results, a file for each
//   config.json   a DebugConfig that repeats the run
//
// Each call writes to the files at once, so that the summary and the results help even if the
// process crashes during the run. An error is logged if a file can't be created.
class DebugReport {
 public:
  // Creates a folder in `directory`, which has to end with a slash, and names it after the time.
  DebugReport(const std::string& directory, const DebugConfig& config);
  ~DebugReport();
  DebugReport(const DebugReport&) = delete;
  DebugReport& operator=(const DebugReport&) = delete;

  // A row of the table, which describes a layer.
  struct Row {
    std::string label;  // the layer's number, with leading zeros
    std::string layerName;
    std::string target;  // where the layer ran, or empty if it had no run of its own
    // Whether `target` is only a substitute, because the targets that were chosen first can't run
    // the layer. The table shows a substitute in red.
    bool isFallbackTarget = false;
  };
  void BeginRow(const Row& row);
  // Writes a result of the layer to a file, and a link to it into the row. `index` is the number of
  // the result.
  void AddResult(const Row& row, uint32_t index, std::span<const uint8_t> bytes);

  // Writes a remark into the row of a layer that has no results.
  void AddRemark(const std::string& remark);

  // Ends the table and writes below it that this layer couldn't be run.
  void AddFailure(const std::string& label, const std::string& layerName,
                  const std::string& reason);

  // Adds a layer to config.json.
  void AddLayerConfig(uint32_t index, const std::string& layerName, const std::string& target);

 private:
  const bool isBinary_;
  std::string path_;  // of the report's folder
  std::ofstream summary_;
  std::ofstream config_;
  bool hasLayerConfigs_ = false;
};

}  // namespace quiren
