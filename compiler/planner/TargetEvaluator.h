#pragma once

#include <vector>

#include "compiler/planner/PlannerGraphInfo.h"
#include "qir/passes/ExecutionHints.h"

namespace quiren::compiler {

// Whether layers rather run on the first of two targets, as far as that doesn't depend on them.
bool IsPreferred(const Target& target, const Target& other);

// Chooses a target for every layer. Where there are hints, they decide; a layer without one, or
// that the hinted target can't run, goes to its first candidate. Where there are none, the kinds of
// accelerators are ranked, and a layer prefers to stay where its operands come from.
//
// Nothing when some layer can't be run by any target.
std::vector<const Target*> AssignTargets(const PlannerGraphInfo& graph,
                                         const qir::ExecutionHintMap& hints);

}  // namespace quiren::compiler
