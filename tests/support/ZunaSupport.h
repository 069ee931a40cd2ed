#pragma once

#include "proprietary/backends/zuna/v1/support/ZunaSupportChecker.h"
#include "proprietary/backends/zuna/v3/support/SupportChecker.h"
#include "tests/support/ZunaLayers.h"

namespace quiren::test {

// Returns the support checker of the graph's generation of ZUNA, after it has checked all layers.
// For ZUNA 3.0, it takes for granted that every layer fits the accelerator's buffers.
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
