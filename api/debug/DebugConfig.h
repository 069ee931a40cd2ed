#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace quiren {

// The settings of a debug execution. A developer writes them into the file "config.json" in the
// report directory. Every run creates a subfolder there for its report, with a config.json of its
// own. To run the layers on the same targets again, a developer can normally copy this config.json
// from the subfolder to the report directory, and then create a new execution.
struct DebugConfig {
  // Reads "config.json" in `reportDirectory`. A setting keeps its default if the file, or this part
  // of it, is missing or wrong.
  static DebugConfig Load(const std::string& reportDirectory);

  struct LayerConfig {
    uint32_t position;  // the index of this entry in the list "Layers" of config.json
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
