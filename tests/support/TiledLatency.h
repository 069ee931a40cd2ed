#pragma once

#include "compiler/graphite/CostModel.h"
#include "tests/support/ZunaGraph.h"

namespace quiren::test {

// For a whole graph in tiles of equal size.
inline uint64_t GetLatency(ZunaGraph& network, compiler::graphite::CostModel& model,
                           const compiler::graphite::Grid& grid) {
  namespace graphite = compiler::graphite;
  const graphite::Tiler tiler(network.context);
  const graphite::SuperNode node(
      graphite::GetLayersBetween(network.graph.front(), network.graph.back()));
  graphite::CostSurvey survey(tiler, model, node, [](uint32_t extent, uint32_t count) {
    return graphite::MakeRanges(graphite::SplitLargerFirst(extent, count));
  });
  const auto works = survey.Describe(grid);
  return works ? model.GetLatency(*works) : graphite::kInfeasible;
}

}  // namespace quiren::test
