#pragma once

#include "proprietary/backends/zuna/v3/legalization/LayerFit.h"
#include "qir/passes/Pass.h"

namespace quiren {
struct CompilerOptions;
}

namespace quiren::zuna::V3_0 {

// All that happens to a graph before it becomes a module. The options must outlive the passes.
qir::PassPipeline MakeQirPipeline(const CompilerOptions& options, const LayerFit& fit);

}  // namespace quiren::zuna::V3_0
