#include "api/TargetSelection.h"

#include <algorithm>

#include "api/InterfaceFrame.h"
#include "common/Split.h"
#include "common/TuningKeys.h"
#include "compiler/CompilerOptions.h"

namespace quiren {
namespace {

using compiler::TargetId;

bool IsEdma(const DeviceTarget& target) {
  return target.kind == TargetId::EDMA_2_0 || target.kind == TargetId::EDMA_3_0;
}

bool IsChosen(const DeviceTarget& target, const std::vector<const QuirenDevice*>& devices) {
  return std::ranges::count(devices, target.device, &QuirenDevice::name) != 0;
}

// EDMA and the QVM move and convert data for the other targets, and the QVM also runs If and While
// layers. So they belong to every selection, and can't be chosen.
bool ServesAllDevices(const DeviceTarget& target) {
  return IsEdma(target) || target.kind == TargetId::QVM;
}

bool IsSelected(const DeviceTarget& target, const DeviceSelection& selection) {
  return !selection || ServesAllDevices(target) || IsChosen(target, *selection);
}

// Returns whether a name in an override stands for the target. Any name that begins with "ZUNA" or
// "VPU", such as "ZUNA_3_0", stands for all targets of that device, and for EDMA. Other names are
// those of a single target.
bool IsNamed(const DeviceTarget& target, std::string_view name) {
  const std::string_view device = target.device;
  if (name.starts_with("VPU")) return device == "vyk-dsp" || IsEdma(target);
  if (name.starts_with("ZUNA")) return device == "vyk-zuna" || IsEdma(target);
  return !ServesAllDevices(target) && name == TargetId::KindName(target.kind);
}

std::string ToUpper(std::string text) {
  for (char& c : text) {
    if (c >= 'a' && c <= 'z') c -= 'a' - 'A';
  }
  return text;
}

// Returns the targets of this machine that an override names, separated by commas.
TargetSet ResolveOverride(const std::string& names) {
  LogInfo("Debug target property: {}", names);
  TargetSet targets;
  for (const std::string& name : util::Split(names, ",")) {
    bool isFound = false;
    for (const DeviceTarget& target : GetDeviceTargets()) {
      if (!IsNamed(target, ToUpper(name)) || !target.isPresent()) continue;
      targets.insert(target.kind);
      isFound |= !IsEdma(target);  // EDMA alone can't run a network
    }
    if (!isFound) LogWarning("\"{}\" is no target of this machine", name);
    LogInfo("Override target by debug property: ");
    for (const TargetId::Kind kind : targets) LogInfo("{}", TargetId::KindName(kind));
  }
  return targets;
}

}  // namespace

QuirenResultCode SelectDevices(const QuirenDevice* const* devices, uint32_t count,
                               DeviceSelection& selection) {
  if (!devices) return RefuseNull("GetSelectedDevices passed a nullptr");
  const auto refuse = [](const char* text) {
    LogError("GetSelectedDevices passed {}", text);
    return QUIREN_BAD_DATA;
  };
  if (count == 0) return refuse("an empty device list");
  std::vector<const QuirenDevice*> selected;
  for (const QuirenDevice* const& device : std::span(devices, count)) {
    if (!device) return RefuseNull("GetSelectedDevices passed a nullptr as a device");
    // `device` is an element of the array, so this counts from there to the end.
    if (std::count(&device, devices + count, device) > 1) return refuse("duplicate devices");
    const auto isDevice = [&](const QuirenDevice& entry) { return &entry == device; };
    if (std::ranges::any_of(GetDeviceTable(), isDevice)) selected.push_back(device);
  }
  if (selected.size() != count) return refuse("an invalid device set");
  selection = std::move(selected);
  return QUIREN_NO_ERROR;
}

TargetSet ResolveTargets(const DeviceSelection& selection, const std::string& override) {
  const std::string property = tuning::kAdapterConfigTarget.Get();
  if (IsDebugging(kDebugCompilation)) {
    LogInfo("From property: {} Function input: {}", property, override);
  }
  if (!property.empty() && !override.empty() && property != override) {
    LogError("Different source from property and function input: {} vs {}, use function input",
             property, override);
  }
  const std::string& names = override.empty() ? property : override;
  if (!names.empty()) return ResolveOverride(names);

  TargetSet targets;
  for (const DeviceTarget& target : GetDeviceTargets()) {
    if (IsSelected(target, selection) && target.isPresent()) targets.insert(target.kind);
  }
  return targets;
}

bool ServesSelection(const TargetSet& targets, const DeviceSelection& selection) {
  return !selection || std::ranges::any_of(GetDeviceTargets(), [&](const DeviceTarget& target) {
    return IsChosen(target, *selection) && targets.contains(target.kind);
  });
}

void AddTargets(const TargetSet& targets, CompilerOptions& options) {
  for (const TargetId::Kind kind : targets) {
    if (IsDebugging(kDebugCompilation)) LogInfo("Add Target: {}", TargetId::KindName(kind));
    if (!options.AddTarget(kind)) LogError("Fail to add target: {}", TargetId::KindName(kind));
  }
}

void SetTargets(CompilerOptions& options, const std::string& override) {
  options.targets.clear();
  AddTargets(ResolveTargets({}, override), options);
}

}  // namespace quiren
