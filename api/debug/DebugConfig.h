#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace quiren {

// The settings of a debug execution. A developer gives them by a file "config.json" in the report
// directory. Every run writes such a file into its report. If a developer copies that file to the
// report directory, executions that are created later normally use the same targets for the layers.
struct DebugConfig {
  // Reads the file. A setting keeps its default if the file, or this part of it, is missing or
  // wrong.
  static DebugConfig Load(const std::string& reportDirectory);

  struct LayerConfig {
    uint32_t position;  // in the list of the file
    std::string layerName;
    std::string target;  // where to run the layer: names as ResolveTargets takes them
  };
  // Where layers should run, in the order of the model's layers without the OutputLayers. The file
  // may list only the first layers, or none.
  std::vector<LayerConfig> layers;
  bool isBinary = false;         // write the bytes of results as they are, not as text
  bool runsNormally = false;     // run the compiled network as a whole, not layer by layer
  bool enablesProfiler = false;  // has no effect yet
};

}  // namespace quiren
