#pragma once

#include "compiler/ExecutionPlan.h"
#include "compiler/TargetRegistry.h"
#include "qir/passes/ExecutionHints.h"

namespace quiren::compiler {

// Decides which target runs which layers of a network, and cuts its graphs accordingly. `hints` has
// the targets on which the caller, or an earlier pass, wants layers to run.
//
// If the QVM runs an If or While layer, any targets can run the graphs that the layer refers to.
// Another target must run these graphs itself. That isn't enforced for graphs that come before the
// layer's own in the module.
//
// Returns a plan without steps if the network can't be planned, for instance because there is a
// layer that none of its allowed targets can run, or an output that no layer computes.
ExecutionPlan FindExecutionPlan(qir::Module& module, const TargetList& targets,
                                const qir::ExecutionHintMap& hints);

}  // namespace quiren::compiler
