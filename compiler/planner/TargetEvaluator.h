#pragma once

#include <vector>

#include "compiler/planner/PlannerGraphInfo.h"
#include "qir/passes/ExecutionHints.h"

namespace quiren::compiler {

// Returns whether `target` is preferred to `other` for a layer that both can run. This only
// compares the kinds of accelerators: AssignTargets has other preferences for some layers.
bool IsPreferred(const Target& target, const Target& other);

// Chooses a target for every layer of the graph.
//
// If there are hints, each layer goes to the target of its hint. A layer without a hint, or whose
// hinted target can't run it, goes to the first of PlannerGraphInfo::GetCandidates.
//
// If there are no hints, a convolution or a fully connected layer goes to the most preferred target
// that can run it: see IsPreferred, except that the CPU is preferred to the GPU if no result is a
// float. Most other layers stay on the target that computes their operands if it can run them.
//
// Returns an empty list if there is a layer that no target can run, or an output that no layer
// computes.
std::vector<const Target*> AssignTargets(const PlannerGraphInfo& graph,
                                         const qir::ExecutionHintMap& hints);

}  // namespace quiren::compiler
