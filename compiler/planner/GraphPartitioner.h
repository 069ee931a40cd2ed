#pragma once

#include <vector>

#include "compiler/ExecutionPlan.h"
#include "compiler/Target.h"
#include "qir/passes/ExecutionHints.h"

namespace quiren::compiler {

// Cuts the graph into steps that can run in this order. The layers move into new graphs at the end
// of the module. What passes from one step to another leaves and enters them under the same link.
// The graph itself keeps its inputs alone.
//
// Nothing, and the graph as it was, when some layer can't be run by any target.
std::vector<ExecutionStep> PartitionGraph(qir::Graph& graph, llvm::ArrayRef<const Target*> targets,
                                          const qir::ExecutionHintMap& hints);

}  // namespace quiren::compiler
