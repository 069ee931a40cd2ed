#pragma once

#include "compiler/CompileJob.h"

namespace quiren::compiler {

// Inserts conversions between the compiled results of a graph, and between a result and the caller,
// wherever one side writes a tensor in another layout than the other side reads. The options can
// forbid conversions for the caller. Conversions are compiled results, too, and are inserted into
// the graph's list. Also declares all memory objects with the element types that they have in
// memory. Returns false and logs an error if a tensor can't be converted.
bool InsertConversions(qir::Module& module, dla::CompiledGraph& graph,
                       const CompilerOptions& options, Runtime& runtime);

// Returns whether all compiled results store the tensors that they exchange in the same way, so
// that InsertConversions would add nothing. If not, logs an error, and the graph can't be used any
// more. Called if the options forbid conversions, that is, without `graphBridging`.
bool NeedsNoConversions(qir::Module& module, dla::CompiledGraph& graph,
                        const CompilerOptions& options);

}  // namespace quiren::compiler
