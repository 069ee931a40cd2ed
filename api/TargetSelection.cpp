#include "api/TargetSelection.h"

#include <algorithm>

#include "api/InterfaceFrame.h"
#include "common/Split.h"
#include "common/TuningKeys.h"
#include "compiler/CompilerOptions.h"

namespace quiren {
namespace {

using compiler::TargetId;

bool IsEdma(TargetId::Kind target) {
  return target == TargetId::EDMA_2_0 || target == TargetId::EDMA_3_0;
}

bool IsChosen(const DeviceTarget& target, const std::vector<const QuirenDevice*>& devices) {
  return std::ranges::count(devices, target.device, &QuirenDevice::name) != 0;
}

// Returns whether the target is EDMA or the QVM. These two belong to every selection of devices,
// because they move and convert data for the other targets. The QVM also runs If and While layers.
bool ServesAllDevices(const DeviceTarget& target) {
  return IsEdma(target.kind) || target.kind == TargetId::QVM;
}

// Returns whether a name that a developer has given stands for the target. Any name that begins
// with "ZUNA" or "VPU", such as "ZUNA_3_0", stands for all targets of the device "vyk-zuna" or
// "vyk-dsp". Any other name must be that of the target itself. EDMA and the QVM can't be named.
bool IsNamed(const DeviceTarget& target, std::string_view name) {
  const std::string_view device = target.device;
  if (name.starts_with("VPU")) return device == "vyk-dsp";
  if (name.starts_with("ZUNA")) return device == "vyk-zuna";
  return !ServesAllDevices(target) && name == TargetId::KindName(target.kind);
}

std::string ToUpper(std::string text) {
  for (char& c : text) {
    if (c >= 'a' && c <= 'z') c -= 'a' - 'A';
  }
  return text;
}

// Returns the targets of this machine that `name` stands for, see IsNamed.
TargetSet FindNamedTargets(std::string_view name) {
  TargetSet targets;
  for (const DeviceTarget& target : GetDeviceTargets()) {
    if (IsNamed(target, name) && target.isPresent()) targets.insert(target.kind);
  }
  return targets;
}

// Adds the targets of this machine for EDMA, the copy engine.
void AddEdma(TargetSet& targets) {
  for (const DeviceTarget& target : GetDeviceTargets()) {
    if (IsEdma(target.kind) && target.isPresent()) targets.insert(target.kind);
  }
}

// Returns the targets of this machine that a developer has named for debugging. `names` are
// separated by commas, as in "zuna,gpu".
TargetSet ParseTargetNames(const std::string& names) {
  LogInfo("Debug target property: {}", names);
  TargetSet targets;
  for (const std::string& text : util::Split(names, ",")) {
    const std::string name = ToUpper(text);
    const TargetSet namedTargets = FindNamedTargets(name);
    if (namedTargets.empty()) LogWarning("\"{}\" is no target of this machine", text);
    targets.insert(namedTargets.begin(), namedTargets.end());

    // These names also stand for EDMA, the copy engine, even if this machine has no ZUNA or VPU.
    if (name.starts_with("ZUNA") || name.starts_with("VPU")) AddEdma(targets);

    // Log all targets that were found so far: those for `name` and for the names before it.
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

  // Null pointers and duplicates are reported first, wherever they are in the array. So a device
  // that isn't in the table of this machine's devices is reported only after the loop.
  bool areAllListed = true;  // in this table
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

// Returns the compile targets, such as VPU or KIPU, for the devices that the caller has chosen, or
// all targets of this machine if he has chosen none. For debugging, a developer can name other
// targets instead, as in "zuna,gpu": by `debugTargets`, or by a tuning key.
TargetSet ResolveTargets(const DeviceSelection& selection, const std::string& debugTargets) {
  // The log calls the tuning key "property", and `debugTargets` "function input".
  const std::string tunedTargets = tuning::kAdapterConfigTarget.Get();
  if (IsDebugging(kDebugCompilation)) {
    LogInfo("From property: {} Function input: {}", tunedTargets, debugTargets);
  }
  if (!tunedTargets.empty() && !debugTargets.empty() && tunedTargets != debugTargets) {
    LogError("Different source from property and function input: {} vs {}, use function input",
             tunedTargets, debugTargets);
  }

  // If a developer has named targets, the caller's choice of devices doesn't count.
  const std::string& names = debugTargets.empty() ? tunedTargets : debugTargets;
  if (!names.empty()) return ParseTargetNames(names);

  // EDMA and the QVM serve all devices, so they belong to every selection.
  TargetSet targets;
  for (const DeviceTarget& target : GetDeviceTargets()) {
    const bool isSelected = !selection || IsChosen(target, *selection) || ServesAllDevices(target);
    if (isSelected && target.isPresent()) targets.insert(target.kind);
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

void SetTargets(CompilerOptions& options, const std::string& debugTargets) {
  options.targets.clear();
  AddTargets(ResolveTargets({}, debugTargets), options);
}

}  // namespace quiren
