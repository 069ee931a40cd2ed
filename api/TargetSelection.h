#pragma once

#include <optional>
#include <set>
#include <string>
#include <vector>

#include "api/DeviceTable.h"
#include "common/TargetId.h"

namespace quiren {

struct CompilerOptions;

// The devices that a caller chose; nothing stands for all of them.
using DeviceSelection = std::optional<std::vector<const QuirenDevice*>>;

// Checks what a caller passed, and takes it over.
QuirenResultCode SelectDevices(const QuirenDevice* const* devices, uint32_t count,
                               DeviceSelection& selection);

using TargetSet = std::set<compiler::TargetId::Kind>;

// The targets of this machine that may serve the selection. An override goes before the selection:
// names such as "zuna,gpu", given here or, with less weight, by the tuning key AdapterConfigTarget.
TargetSet ResolveTargets(const DeviceSelection& selection, const std::string& override = {});

// Whether one of the targets stands behind a chosen device.
bool ServesSelection(const TargetSet& targets, const DeviceSelection& selection);

// Enables them in the options. A target that can't be had leaves a line in the log.
void AddTargets(const TargetSet& targets, CompilerOptions& options);

// Puts those that the override names in place of the targets that are enabled.
void SetTargets(CompilerOptions& options, const std::string& override);

}  // namespace quiren
