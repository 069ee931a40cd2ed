#include "common/HwConfig.h"

#include <algorithm>
#include <cstdlib>
#include <nlohmann/json.hpp>
#include <string>

#include "common/Arithmetic.h"
#include "common/Log.h"
#include "common/Platform.h"
#include "common/TargetId.h"
#include "common/UtilsLibrary.h"

namespace quiren {
namespace {

using nlohmann::json;

// Returns a version as the device configuration writes it: 2.1 is 2001000.
constexpr int32_t EncodeVersion(uint32_t major, uint32_t minor) {
  return static_cast<int32_t>(major * 1'000'000 + minor * 1'000);
}

// The devices of TargetId.h and their versions, in the same order as there. FindVersion needs the
// versions of each device in ascending order.
constexpr struct {
  std::string_view device;
  int32_t version;
} kKnownVersions[] = {
#define X(name, value, longName, device, version) {device, version},
    QUIREN_TARGET_KINDS(X)
#undef X
};

// Returns the entry of the device configuration that the names in `path` lead to, such as
// {"devices", "ZUNA"}. Returns nullptr if there is none.
const json* FindEntry(const json& document, HwConfig::Path path) {
  const json* value = &document;
  for (std::string_view name : path) {
    if (!value->is_object()) return nullptr;
    const auto member = value->find(name);
    if (member == value->end()) return nullptr;
    value = &*member;
  }
  return value;
}

// Returns a number of the device configuration, or 0 if it is missing or negative. All of them are
// versions, sizes or amounts.
int32_t GetInt(const json& document, HwConfig::Path path) {
  const json* value = FindEntry(document, path);
  if (!value || !value->is_number()) return 0;
  return std::max(0, SaturatingCast<int32_t>(value->get<double>()));
}

// Returns the version that the device configuration `document` states for the device, if TargetId.h
// has this version. Otherwise returns the lowest version in TargetId.h from the device's
// "min_version" to its "max_version", or 0 if there is none.
int32_t FindVersion(const json& document, std::string_view device) {
  const int32_t stated = GetInt(document, {"devices", device, "version"});
  const int32_t min = GetInt(document, {"devices", device, "compatibility", "min_version"});
  const int32_t max = GetInt(document, {"devices", device, "compatibility", "max_version"});
  int32_t lowestCompatible = 0;
  for (const auto& known : kKnownVersions) {  // the versions of a device are in ascending order
    if (known.device != device) continue;
    if (known.version == stated) return stated;
    const bool isCompatible = min <= known.version && known.version <= max;
    if (isCompatible && lowestCompatible == 0) lowestCompatible = known.version;
  }
  return lowestCompatible;
}

// Returns the versions of the device that this library knows, as " 2000000 3000000". Returns an
// empty text if it doesn't know the device.
std::string ListKnownVersions(std::string_view device) {
  std::string versions;
  for (const auto& known : kKnownVersions) {
    if (known.device == device) versions += " " + std::to_string(known.version);
  }
  return versions;
}

// Warns of devices in the device configuration that won't be used: those with an unknown name, and
// a ZUNA or EDMA (the copy engine) with an unsuitable version.
void ReportUnknownDevices(const json& document) {
  const json* devices = FindEntry(document, {"devices"});
  if (!devices || !devices->is_object()) {
    LogWarning("Device configuration: no object \"devices\"");
    return;
  }
  for (const auto& [name, device] : devices->items()) {
    const std::string knownVersions = ListKnownVersions(name);
    if (knownVersions.empty()) {
      LogWarning("Device configuration: there is no device {}", name);
      continue;
    }

    // A ZUNA or EDMA is used only if its version is known, or compatible with a known one.
    // Otherwise FindVersion returns 0. The versions of other devices aren't checked here.
    const bool needsKnownVersion = name == "ZUNA" || name == "EDMA";
    if (needsKnownVersion && FindVersion(document, name) == 0) {
      const int32_t version = GetInt(document, {"devices", name, "version"});
      LogWarning("Device configuration: {} has version {}, known are{}", name, version,
                 knownVersions);
    }
  }
}

// Reads the device configuration, a JSON document that lists the chip's accelerators. The vendor's
// utilities library provides it. Returns null if that fails.
json ReadDocument() {
  // Returns the encrypted document, which the caller must free.
  using Query = char* (*)(uint32_t* size);
  static const auto query = reinterpret_cast<Query>(GetUtilsLibrarySymbol("queryHwConfigInternal"));
  uint32_t size = 0;
  char* data = query ? query(&size) : nullptr;
  if (!data) {
    LogError("Getting configuration data failed.");
    return nullptr;
  }

  std::string text(data, size);
  std::free(data);
  if (!decipherHwConfig(text.data(), text.size())) {
    LogError("Device configuration reading error.");
    return nullptr;
  }
  try {
    json document = json::parse(text);
    ReportUnknownDevices(document);
    return document;
  } catch (const json::exception& error) {
    LogError("Device configuration parsing error: {}", error.what());
    return nullptr;
  }
}

json& GetDocument() {
  // Never destroyed, since other threads may still use it while the process ends.
  static json& document = *new json(ReadDocument());
  return document;
}

}  // namespace

void HwConfig::EnsureDeviceTable() { GetDocument(); }

void HwConfig::LoadDeviceConfiguration() { GetDocument() = ReadDocument(); }

bool HwConfig::Has(Path path) { return FindEntry(GetDocument(), path) != nullptr; }

int32_t HwConfig::GetInt(Path path) { return quiren::GetInt(GetDocument(), path); }

bool HwConfig::GetBool(Path path) {
  const json* value = FindEntry(GetDocument(), path);
  return value && value->is_boolean() && value->get<bool>();
}

bool HwConfig::HasDeviceVersion(std::string_view device, uint32_t major, uint32_t minor) {
  if (!IsDeviceListed(device)) return false;
  const int32_t version = FindVersion(GetDocument(), device);
  return version != 0 && version == EncodeVersion(major, minor);
}

int32_t HwConfig::GetKolvexVersion() {
  if (!GetBool({"global", "kolvex_present"})) return 0;
  return GetInt({"global", "kolvex_version"}) / EncodeVersion(1, 0);
}

namespace platforms::vpu {

bool IsVpuListedInHwConfig(std::string_view device) {
  if (device == "VPU") return HwConfig::IsDeviceListed(device);
  LogError("Device name is expected to be VPU");
  return false;
}

bool IsVpuVersionInHwConfig(std::string_view device, int32_t major) {
  if (!IsVpuListedInHwConfig(device)) return false;
  const int32_t version = HwConfig::GetInt({"devices", device, "version"});
  LogInfo("VPU version in HW config = {}", version);
  return version == EncodeVersion(major, 0);
}

}  // namespace platforms::vpu
}  // namespace quiren
