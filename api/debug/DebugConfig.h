#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace quiren {

// How a debug execution runs, from the file "config.json" in the report directory. The report of
// each run has such a file, which repeats the run.
struct DebugConfig {
  // A missing or broken file, or a part of it, leaves the defaults.
  static DebugConfig Load(const std::string& reportDirectory);

  struct LayerConfig {
    uint32_t position;  // in the file
    std::string layerName;
    std::string target;  // names as ResolveTargets takes them
  };
  std::vector<LayerConfig> layers;  // for the layers of the model in order, without the outputs
  bool isBinary = false;            // results are written as they are, not as text
  bool runsNormally = false;        // the compiled network, not layer by layer
  bool enablesProfiler = false;     // read by nobody yet
};

}  // namespace quiren
