#pragma once

#include <vector>

#include "api/ModelBuilder.h"

namespace quiren {

class Runtime;
struct CompilerOptions;

// Compiles the model for the targets in `options`, and gives the compiled network to `runtime`. If
// that fails, tries other options, for instance without half precision, and changes `options` to
// those that succeed.
//
// Returns false, and logs why, if no options succeed. If there are layers that no target can run,
// the log lists them, with the reasons that targets give.
bool CompileModel(const ModelBuilder& model, CompilerOptions& options, Runtime& runtime);

// Returns for each operation of the model whether some target in `options` can run it, as far as
// that is known without compiling. An operation that the compiler can convert into layers, but then
// optimises away, counts as supported, too.
std::vector<bool> QuerySupportedOperations(const ModelBuilder& model,
                                           const CompilerOptions& options);

}  // namespace quiren
