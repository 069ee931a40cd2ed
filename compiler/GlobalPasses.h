#pragma once

#include <memory>
#include <vector>

#include "compiler/CompileJob.h"

namespace quiren::compiler {

// Works on all steps of a graph together, while their backends wait for it:
//
//  1. adds jobs that convert the tensors which two steps, or a step and the caller, store in
//     different layouts;
//  2. places the memory objects of all steps, so that they share memory.
//
// Only a backend that is a coroutine can wait: see Task. Nothing is done if a backend doesn't wait,
// if the steps belong to several device groups, or if the options have no `graphBridging`. The
// second part is also left out if a backend waits only for the first one, with the option
// "disable-gba", and on the first version of Kolvex, the driver system of the accelerators.
//
// Returns false and logs an error if a tensor can't be converted or the objects can't be placed.
bool RunGlobalPasses(const StepContext& context, qir::Module& module,
                     std::vector<std::unique_ptr<CompileJob>>& jobs);

}  // namespace quiren::compiler
