#pragma once

#include "compiler/ExecutionPlan.h"
#include "compiler/TargetRegistry.h"
#include "qir/passes/ExecutionHints.h"

namespace quiren::compiler {

// Decides which target runs which layers of a network, and cuts its graphs accordingly. `hints` has
// the targets on which the caller, or an earlier pass, wants layers to run.
//
// An If or While layer refers to other graphs. If the QVM runs the layer, any targets can run these
// graphs. If a different target runs the layer, only that target may run these graphs. This rule
// is only enforced for graphs that come after the layer's graph in `module`.
//
// Returns a plan without steps if the network can't be planned, for instance because there is a
// layer that none of its allowed targets can run, or an output that no layer computes.
ExecutionPlan FindExecutionPlan(qir::Module& module, const TargetList& targets,
                                const qir::ExecutionHintMap& hints);

}  // namespace quiren::compiler
