#pragma once

#include <memory>
#include <vector>

#include "compiler/CompileJob.h"

namespace quiren::compiler {

// Works on all steps of a graph together, while their backends wait to be told where their memory
// objects lie:
//
//  1. adds jobs that convert the tensors which two steps, or a step and the caller, store in
//     different layouts;
//  2. places the objects of all steps, so that they share memory.
//
// Leaves out each of these if some backend doesn't wait for it, and both if the steps belong to
// several device groups or the options have no `graphBridging`. Returns false and logs an error if
// a tensor can't be converted or the objects can't be placed.
bool RunGlobalPasses(const StepContext& context, qir::Module& module,
                     std::vector<std::unique_ptr<CompileJob>>& jobs);

}  // namespace quiren::compiler
