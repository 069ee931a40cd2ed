#pragma once

#include <vector>

#include "api/ModelBuilder.h"

namespace quiren {

class Runtime;
struct CompilerOptions;

// Compiles the model for the targets in `options`, and gives the compiled network to `runtime`.
// Returns false, and logs why, if that fails. If there are layers that no target can run, the log
// lists them, with each target's reason.
bool CompileModel(const ModelBuilder& model, const CompilerOptions& options, Runtime& runtime);

// Returns for each operation of the model whether some target in `options` can run it, as far as
// that is known without compiling. An operation counts as supported, too, if the compiler's passes
// leave no layer of it.
std::vector<bool> QuerySupportedOperations(const ModelBuilder& model,
                                           const CompilerOptions& options);

}  // namespace quiren
