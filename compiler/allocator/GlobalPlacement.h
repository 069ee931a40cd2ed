#pragma once

#include <span>

#include "compiler/CompilerOptions.h"
#include "compiler/EmissionProgress.h"

namespace quiren::compiler {

// Places the objects of all steps of a graph together, so that a tensor that goes from one step to
// another lies at the same place for both, and so that steps share L1. Takes the steps in the order
// in which they run, each waiting for memory hints, and gives each the hints for its objects.
// False, and an ERROR line, when the steps contradict themselves; then no hint is changed.
bool PlaceGlobally(const CompilerOptions& options, std::span<EmissionProgress* const> emissions);

}  // namespace quiren::compiler
