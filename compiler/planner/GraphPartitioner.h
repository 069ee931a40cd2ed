#pragma once

#include <vector>

#include "compiler/ExecutionPlan.h"
#include "compiler/Target.h"
#include "qir/passes/ExecutionHints.h"

namespace quiren::compiler {

// Cuts the graph into steps and returns them in an order in which they can run. The layers of each
// step move into a new graph at the end of the module, so that `graph` keeps only its inputs. A
// tensor that passes from one step to another is an output of the first step's graph and an input
// of the second's, both with the same link.
//
// Returns no steps, and leaves the graph as it was, if it can't be cut, for instance because there
// is a layer that no target can run, or an output that no layer computes.
std::vector<ExecutionStep> PartitionGraph(qir::Graph& graph, llvm::ArrayRef<const Target*> targets,
                                          const qir::ExecutionHintMap& hints);

}  // namespace quiren::compiler
