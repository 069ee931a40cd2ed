#pragma once

#include <vector>

#include "api/ModelBuilder.h"

// The way of a model through the compiler.

namespace quiren {

class Runtime;
struct CompilerOptions;

// Compiles the model for the targets of the options, and leaves the network in the runtime. After a
// failure the log says why, layer by layer when no target takes some of them.
bool CompileModel(const ModelBuilder& model, const CompilerOptions& options, Runtime& runtime);

// For each operation of the model whether some target of the options runs it, as far as that can be
// told without compiling. An operation that the compiler needs no layer for is supported.
std::vector<bool> QuerySupportedOperations(const ModelBuilder& model,
                                           const CompilerOptions& options);

}  // namespace quiren
