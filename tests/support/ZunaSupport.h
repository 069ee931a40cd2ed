#pragma once

#include "proprietary/backends/zuna/v1/support/ZunaSupportChecker.h"
#include "proprietary/backends/zuna/v3/support/SupportChecker.h"
#include "tests/support/ZunaLayers.h"

namespace quiren::test {

// What the graph's generation says of all its layers. On ZUNA 3.0 everything fits.
inline std::unique_ptr<SupportChecker> CheckZunaSupport(const ZunaGraph& graph) {
  std::unique_ptr<SupportChecker> checker;
  if (graph.target == compiler::TargetId::ZUNA_3_0) {
    static auto& answers = *new zuna::V3_0::FitCache;
    checker = std::make_unique<zuna::V3_0::SupportChecker>(
        graph.options, graph.graph,
        zuna::V3_0::LayerFit([](const qir::Layer&) { return ""; }, answers));
  } else {
    checker =
        std::make_unique<zuna::V1_X::ZunaSupportChecker>(graph.target, graph.options, graph.graph);
  }
  checker->VisitGraph();
  return checker;
}

}  // namespace quiren::test
