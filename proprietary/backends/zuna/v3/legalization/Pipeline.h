#pragma once

#include "proprietary/backends/zuna/v3/legalization/LayerFit.h"
#include "qir/passes/Pass.h"

namespace quiren {
struct CompilerOptions;
}

namespace quiren::zuna::V3_0 {

// Returns the passes that prepare a graph for its conversion into a module, in their order.
// `options` and the cache of `fit` must outlive them.
qir::PassPipeline MakeQirPipeline(const CompilerOptions& options, const LayerFit& fit);

}  // namespace quiren::zuna::V3_0
