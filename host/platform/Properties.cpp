#include "host/platform/Properties.h"

#include <cstdlib>
#include <fstream>
#include <map>
#include <mutex>
#include <optional>
#include <set>
#include <utility>

#include "common/Platform.h"
#include "host/platform/StandInLog.h"

// The handle that __system_property_find returns.
struct prop_info {
  std::string name;
  bool operator<(const prop_info& other) const { return name < other.name; }
};

namespace quiren::host {
namespace {

struct Properties {
  std::mutex mutex;
  std::map<std::string, std::string> values;  // set by SetSystemProperty
  std::set<prop_info> handles;  // handles stay valid forever, so they are never removed
};

Properties& GetProperties() {
  static auto* properties = new Properties;
  return *properties;
}

// Returns the value of a system property, a setting that a phone has. Returns std::nullopt if there
// is no such property. On a Linux machine, properties come from SetSystemProperty, or from a file
// with lines "name=value", which the environment variable QUIREN_HOST_PROPERTIES names.
std::optional<std::string> ReadProperty(Properties& properties, const std::string& name) {
  const auto it = properties.values.find(name);
  if (it != properties.values.end()) return it->second;

  const char* path = std::getenv("QUIREN_HOST_PROPERTIES");
  if (!path) return std::nullopt;
  std::ifstream file(path);
  // Log only the first time that the file can't be read. Each property is read again and again.
  static bool isErrorLogged = false;
  if (!file && !std::exchange(isErrorLogged, true)) {
    LogError("properties", "QUIREN_HOST_PROPERTIES: can't read {}", path);
  }
  for (std::string line; std::getline(file, line);) {
    if (line.starts_with(name) && line[name.size()] == '=') return line.substr(name.size() + 1);
  }
  return std::nullopt;
}

}  // namespace

void SetSystemProperty(const std::string& name, const std::string& value) {
  Properties& properties = GetProperties();
  std::lock_guard lock(properties.mutex);
  properties.values[name] = value;
}

void ResetSystemProperties() {
  Properties& properties = GetProperties();
  std::lock_guard lock(properties.mutex);
  properties.values.clear();
}

}  // namespace quiren::host

using quiren::host::GetProperties;

extern "C" const prop_info* __system_property_find(const char* name) {
  auto& properties = GetProperties();
  std::lock_guard lock(properties.mutex);
  if (!quiren::host::ReadProperty(properties, name)) return nullptr;
  return &*properties.handles.insert({name}).first;
}

// Passes the name and the current value of a property to `callback`. `info` is the handle that
// __system_property_find has returned.
extern "C" void __system_property_read_callback(const prop_info* info,
                                                void (*callback)(void*, const char*, const char*,
                                                                 uint32_t),
                                                void* cookie) {
  std::string value;
  {
    auto& properties = GetProperties();
    std::lock_guard lock(properties.mutex);
    value = quiren::host::ReadProperty(properties, info->name).value_or("");
  }
  callback(cookie, info->name.c_str(), value.c_str(), /*serial=*/0);
}
