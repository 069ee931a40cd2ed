#pragma once

#include "proprietary/backends/zuna/v1/passes/Passes.h"
#include "qir/passes/Passes.h"

namespace quiren::zuna::V1_X {

// All that happens to a graph until LowerQirToCommandInfoPass, the last one, has made commands of
// it.
qir::PassPipeline MakeQirPipeline(compiler::TargetId::Kind target, const CompilerOptions& options);

// The layers that those passes put in only to change how a tensor lies in memory.
std::unordered_set<const qir::Layer*> FindDummyLayers(const qir::PassList& completed);

}  // namespace quiren::zuna::V1_X
