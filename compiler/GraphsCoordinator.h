#pragma once

#include "compiler/CompileJob.h"

namespace quiren::compiler {

// Every target lays tensors out as it likes. Puts conversions, compiled for the bridging device,
// wherever two results of a graph, or a result and the caller, don't agree. The results are
// renumbered. False, and an ERROR line, when a conversion can't be had.
bool CoordinateGraph(qir::Module& module, dla::CompiledGraph& graph, const CompilerOptions& options,
                     Runtime& runtime);

// For a graph that has to do without conversions: false, and an ERROR line, when it needs some.
bool NeedsNoBridges(qir::Module& module, dla::CompiledGraph& graph, const CompilerOptions& options);

}  // namespace quiren::compiler
