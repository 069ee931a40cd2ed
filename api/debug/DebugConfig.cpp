#include "api/debug/DebugConfig.h"

#include <fstream>
#include <nlohmann/json.hpp>

#include "api/InterfaceFrame.h"

namespace quiren {
namespace {

using nlohmann::json;

// Returns the text that `object` has as its member `name`. Returns nullptr, and logs an error, if
// there is none.
const std::string* FindText(const json& object, const char* name) {
  const auto member = object.find(name);
  if (member != object.end() && member->is_string()) return member->get_ptr<const std::string*>();
  LogError("Config files need a text \"{}\" here: {}", name, object.dump());
  return nullptr;
}

// Reads from the configuration file on which target each layer should run. If an entry is wrong,
// all of them are ignored.
void ReadLayers(const json& layers, DebugConfig& config) {
  LogInfo("Params num of Layers: {}", layers.size());
  std::vector<DebugConfig::LayerConfig> configs;
  for (uint32_t position = 0; position < layers.size(); ++position) {
    // All members are required, but "index" is only logged: the order of the list counts.
    const json& layer = layers[position];
    const std::string* index = FindText(layer, "index");
    const std::string* name = FindText(layer, "layerName");
    const std::string* target = FindText(layer, "target");
    if (!index || !name || !target) return;
    if (IsDebugging(kDebugExecution)) {
      LogInfo("Layers - id: {}, layer: {}, target: {}", *index, *name, *target);
    }
    // The file of an earlier report also lists the network's outputs. They aren't layers to run.
    if (*name != "OutputLayer") configs.push_back({position, *name, *target});
  }
  config.layers = std::move(configs);
}

// A setting in the configuration file, which has it as a list with one object, for instance
//
//   "Format": [{"format": "binary"}]
//
// ReadLayers reads the entry "Layers", which looks different.
struct Setting {
  const char* key;        // "Format"
  const char* member;     // "format"
  const char* errorName;  // what the log calls the setting if its list is too long
  const char* label;      // what the log writes before the value
  void (*apply)(DebugConfig& config, std::string value);
};
constexpr Setting kSettings[] = {
    {"Format", "format", "output format", "Formats - format: ",
     [](DebugConfig& config, std::string value) { config.isBinary |= value == "binary"; }},
    {"Running Mode", "mode", "running mode", "Running Mode - mode: ",
     [](DebugConfig& config, std::string value) { config.runsNormally |= value == "normal"; }},
    {"Profiler", "format", "profiler", "Profiler - enalbe? ",
     [](DebugConfig& config, std::string value) {
       for (char& c : value) c = c >= 'A' && c <= 'Z' ? c + 'a' - 'A' : c;
       config.enablesProfiler |= value == "enable" || value == "yes";
     }},
};

void ReadSetting(const Setting& setting, const json& values, DebugConfig& config) {
  if (values.size() > 1) return LogError("More than one {} in config files", setting.errorName);
  if (values.empty()) return;
  const std::string* value = FindText(values[0], setting.member);
  if (!value) return;
  if (IsDebugging(kDebugExecution)) LogInfo("{}{}", setting.label, *value);
  setting.apply(config, *value);
}

}  // namespace

// Reads the file "config.json" in the folder for reports, by which a developer steers debug runs.
DebugConfig DebugConfig::Load(const std::string& reportDirectory) {
  DebugConfig config;
  const std::string path = reportDirectory + "config.json";
  LogInfo("LoadConfig:{}", path);
  std::ifstream file(path);
  if (!file) {
    LogError("Fail to open file: {}, use default config", path);
    return config;
  }

  // If the text is no valid JSON, the parser returns a value that is no object.
  const json document = json::parse(file, /*cb=*/nullptr, /*allow_exceptions=*/false);
  if (!document.is_object()) {
    LogInfo("No valid input config, use defult config");
    return config;
  }

  // Each member of the document must be a list: "Layers", or one of the settings in kSettings.
  for (const auto& [key, value] : document.items()) {
    LogInfo("Got JSON key: {}", key);
    if (!value.is_array()) {
      LogError("Config files need a list for \"{}\"", key);
      continue;
    }
    if (key == "Layers") ReadLayers(value, config);
    for (const Setting& setting : kSettings) {
      if (key == setting.key) ReadSetting(setting, value, config);
    }
  }
  return config;
}

}  // namespace quiren
