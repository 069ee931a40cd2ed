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

// Returns whether a name that a developer has given stands for the target. Any name that begins
// with "ZUNA" or "VPU", such as "ZUNA_3_0", stands for all targets of the device "vyk-zuna" or
// "vyk-dsp", and for EDMA. Any other name must be that of the target itself. EDMA and the QVM can't
// be named on their own.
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

// Returns the targets of this machine that a developer has named, for debugging, in place of those
// that the caller has chosen. `names` are separated by commas. After each name, logs the targets
// found so far.
TargetSet ResolveOverride(const std::string& names) {
  LogInfo("Debug target property: {}", names);
  TargetSet targets;
  for (const std::string& name : util::Split(names, ",")) {
    bool isFound = false;

    // A name can stand for several targets. With some names comes EDMA, the copy engine, which
    // doesn't count as a target that was found.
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

// Checks the array of devices that a caller has chosen, and copies it into `selection`. In the log,
// this function is called GetSelectedDevices.
QuirenResultCode SelectDevices(const QuirenDevice* const* devices, uint32_t count,
                               DeviceSelection& selection) {
  if (!devices) return RefuseNull("GetSelectedDevices passed a nullptr");
  const auto refuse = [](const char* text) {
    LogError("GetSelectedDevices passed {}", text);
    return QUIREN_BAD_DATA;
  };
  if (count == 0) return refuse("an empty device list");

  // Each device must be an entry of the table of this machine's devices, and no device may be given
  // twice. An unknown device is reported only after the loop, so that a null pointer or a duplicate
  // behind it is reported instead.
  bool areAllListed = true;  // in the table of this machine's devices
  for (const QuirenDevice* const device : std::span(devices, count)) {
    if (!device) return RefuseNull("GetSelectedDevices passed a nullptr as a device");
    if (std::count(devices, devices + count, device) > 1) return refuse("duplicate devices");
    const auto isDevice = [&](const QuirenDevice& entry) { return &entry == device; };
    if (std::ranges::none_of(GetDeviceTable(), isDevice)) areAllListed = false;
  }
  if (!areAllListed) return refuse("an invalid device set");

  selection.emplace(devices, devices + count);
  return QUIREN_NO_ERROR;
}

// Returns the compile targets, such as VPU or KIPU, of the devices that the caller has chosen, or
// all targets of this machine if he has chosen none. EDMA and the QVM, which serve all devices, are
// always among them. For debugging, a developer can name other targets, by `override` or by a
// tuning key.
TargetSet ResolveTargets(const DeviceSelection& selection, const std::string& override) {
  const std::string property = tuning::kAdapterConfigTarget.Get();
  if (IsDebugging(kDebugCompilation)) {
    LogInfo("From property: {} Function input: {}", property, override);
  }
  if (!property.empty() && !override.empty() && property != override) {
    LogError("Different source from property and function input: {} vs {}, use function input",
             property, override);
  }

  // If a developer has named targets, the caller's choice doesn't count. `override` takes
  // precedence over the tuning key.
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
