#pragma once

#include <memory>
#include <vector>

#include "compiler/CompileJob.h"

namespace quiren::compiler {

// Works on all steps of a graph together, while their backends wait for it:
//
//  1. adds jobs that convert the tensors which two steps, or a step and the caller, store in
//     different layouts; the options can forbid that for the caller;
//  2. decides which memory objects lie in L1, and where, so that all steps can share it.
//
// Only a backend that is a coroutine can wait: see Task. Nothing is done if a backend doesn't wait,
// if the steps belong to several device groups, or if the options have no `graphBridging`. The
// second part is also left out if a backend waits only for the first one, if the backend of a
// conversion doesn't wait, with the option "disable-gba", and on the first version of Kolvex, the
// driver system of the accelerators.
//
// Returns false and logs an error after a failure, such as a tensor that can't be converted.
bool RunGlobalPasses(const StepContext& context, qir::Module& module,
                     std::vector<std::unique_ptr<CompileJob>>& jobs);

}  // namespace quiren::compiler
