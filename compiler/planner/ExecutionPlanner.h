#pragma once

#include "compiler/ExecutionPlan.h"
#include "compiler/TargetRegistry.h"
#include "qir/passes/ExecutionHints.h"

namespace quiren::compiler {

// Decides which target runs which layers of a network, and cuts its graphs accordingly. The graphs
// that an If or While layer refers to run on the layer's target alone, unless that is the QVM,
// which can hand them to any other.
//
// No steps when some layer can't be run by any target that it may go to.
ExecutionPlan FindExecutionPlan(qir::Module& module, const TargetList& targets,
                                const qir::ExecutionHintMap& hints);

}  // namespace quiren::compiler
