#pragma once

#include <optional>
#include <set>
#include <string>
#include <vector>

#include "api/DeviceTable.h"
#include "common/TargetId.h"

namespace quiren {

struct CompilerOptions;

// Callers choose devices, such as "vyk-dsp". The compiler works with targets, such as VPU or KIPU,
// and a device can stand for several of them.

// The devices that a caller chose, or std::nullopt if he named none and so allows all targets.
using DeviceSelection = std::optional<std::vector<const QuirenDevice*>>;

// Copies the caller's array of `count` devices into `selection`. Returns an error, and logs it, if
// the array is null or empty, has a device twice, or has a pointer that is no device of this
// machine.
QuirenResultCode SelectDevices(const QuirenDevice* const* devices, uint32_t count,
                               DeviceSelection& selection);

using TargetSet = std::set<compiler::TargetId::Kind>;

// Returns the targets of this machine that belong to the selected devices, and those that serve all
// devices: EDMA and the QVM. Without a selection, returns all targets of this machine.
//
// For debugging, a list of names such as "zuna,gpu" can replace all these targets. EDMA is then
// included only if a name begins with "zuna" or "vpu". The list can be given as `debugTargets` or
// by the tuning key AdapterConfigTarget; `debugTargets` counts if there are both.
TargetSet ResolveTargets(const DeviceSelection& selection, const std::string& debugTargets = {});

// Returns whether one of the targets belongs to a selected device, or true if there is no
// selection.
bool ServesSelection(const TargetSet& targets, const DeviceSelection& selection);

// Adds the targets to those in `options`. Skips a target, and logs an error, if `options` has it
// already or if it isn't registered. RegisterAll registers the targets.
void AddTargets(const TargetSet& targets, CompilerOptions& options);

// Replaces the targets in `options` by those that `debugTargets` names. If `debugTargets` is empty,
// takes the targets that the tuning key AdapterConfigTarget names, or all targets of this machine
// if the key is empty, too.
void SetTargets(CompilerOptions& options, const std::string& debugTargets);

}  // namespace quiren
