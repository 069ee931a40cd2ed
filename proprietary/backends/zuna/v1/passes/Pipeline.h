#pragma once

#include "proprietary/backends/zuna/v1/passes/Passes.h"
#include "qir/passes/Passes.h"

namespace quiren::zuna::V1_X {

// Returns the passes that prepare a graph for the accelerator. The last one,
// LowerQirToCommandInfoPass, makes commands of it.
qir::PassPipeline MakeQirPipeline(compiler::TargetId::Kind target, const CompilerOptions& options);

// Returns the layers that only change how a tensor lies in memory, and that the passes of
// `completed` have inserted. See DummyLayerPass.
std::unordered_set<const qir::Layer*> FindDummyLayers(const qir::PassList& completed);

}  // namespace quiren::zuna::V1_X
