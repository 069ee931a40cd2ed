#include "api/debug/DebugConfig.h"

#include <fstream>
#include <nlohmann/json.hpp>

#include "api/InterfaceFrame.h"

namespace quiren {
namespace {

using nlohmann::json;

// Null, and a line in the log, when there is no such text.
const std::string* FindText(const json& object, const char* name) {
  const auto member = object.find(name);
  if (member != object.end() && member->is_string()) return member->get_ptr<const std::string*>();
  LogError("Config files need a text \"{}\" here: {}", name, object.dump());
  return nullptr;
}

void ReadLayers(const json& layers, DebugConfig& config) {
  LogInfo("Params num of Layers: {}", layers.size());
  std::vector<DebugConfig::LayerConfig> read;
  for (uint32_t position = 0; position < layers.size(); ++position) {
    const json& layer = layers[position];
    const std::string* index = FindText(layer, "index");
    const std::string* name = FindText(layer, "layerName");
    const std::string* target = FindText(layer, "target");
    if (!index || !name || !target) return;
    if (Debugs(kDebugExecution)) {
      LogInfo("Layers - id: {}, layer: {}, target: {}", *index, *name, *target);
    }
    if (*name != "OutputLayer") read.push_back({position, *name, *target});
  }
  config.layers = std::move(read);
}

// Members that hold one setting.
struct Setting {
  const char* key;
  const char* member;
  const char* plural;  // when there is more than one
  const char* label;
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
  if (values.size() > 1) return LogError("More than one {} in config files", setting.plural);
  if (values.empty()) return;
  const std::string* value = FindText(values[0], setting.member);
  if (!value) return;
  if (Debugs(kDebugExecution)) LogInfo("{}{}", setting.label, *value);
  setting.apply(config, *value);
}

}  // namespace

DebugConfig DebugConfig::Load(const std::string& reportDirectory) {
  DebugConfig config;
  const std::string path = reportDirectory + "config.json";
  LogInfo("LoadConfig:{}", path);
  std::ifstream file(path);
  if (!file) {
    LogError("Fail to open file: {}, use default config", path);
    return config;
  }
  const json document = json::parse(file, nullptr, /*allow_exceptions=*/false);
  if (!document.is_object()) {
    LogInfo("No valid input config, use defult config");
    return config;
  }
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
