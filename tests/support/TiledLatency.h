#pragma once

#include "compiler/graphite/CostModel.h"
#include "tests/support/ZunaGraph.h"

namespace quiren::test {

// Returns how many nanoseconds a whole graph takes, as `model` estimates, if it is cut into tiles
// of about the same size. Returns kInfeasible if it can't be computed in these tiles. `grid` has
// the number of tiles along each axis.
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
