#pragma once

#include <memory>
#include <vector>

#include "compiler/CompileJob.h"

namespace quiren::compiler {

// Looks at all steps of a graph together, while their backends wait to be told where their memory
// lies: adds steps that convert tensors between them, then places what they share. Does as much of
// it as all backends wait for. False when the steps can't be brought together.
bool RunGlobalPasses(const StepContext& context, qir::Module& module,
                     std::vector<std::unique_ptr<CompileJob>>& jobs);

}  // namespace quiren::compiler
