#pragma once

#include "compiler/CompileJob.h"

namespace quiren::compiler {

// Inserts conversions between the compiled results of a graph, and between a result and the caller,
// wherever one side writes a tensor in another layout than the other side reads. A conversion is a
// compiled result of its own, so all results get new positions. Returns false and logs an error if
// a tensor can't be converted.
bool InsertConversions(qir::Module& module, dla::CompiledGraph& graph,
                       const CompilerOptions& options, Runtime& runtime);

// Whether the graph runs without conversions; if not, logs an error. For a compilation whose
// options have no `graphBridging`.
bool NeedsNoBridges(qir::Module& module, dla::CompiledGraph& graph, const CompilerOptions& options);

}  // namespace quiren::compiler
