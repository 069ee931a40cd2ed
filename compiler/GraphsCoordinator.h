#pragma once

#include "compiler/CompileJob.h"

namespace quiren::compiler {

// Inserts conversions between the compiled results of a graph, and between a result and the caller,
// wherever one side writes a tensor in another layout than the other side reads. The options can
// forbid conversions for the caller. A conversion is a compiled result of its own, and is inserted
// into the graph's list of results. Returns false and logs an error if a tensor can't be converted.
bool InsertConversions(qir::Module& module, dla::CompiledGraph& graph,
                       const CompilerOptions& options, Runtime& runtime);

// Returns whether the graph runs without conversions, and logs an error if not. Used when none may
// be inserted, because the options have no `graphBridging`.
bool NeedsNoBridges(qir::Module& module, dla::CompiledGraph& graph, const CompilerOptions& options);

}  // namespace quiren::compiler
