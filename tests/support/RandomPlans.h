#pragma once

#include <random>

#include "compiler/graphite/Agent.h"

namespace quiren::test {

// Returns a random plan for the planner (graphite). It has one supernode: successive layers of the
// graph that are computed together, tile by tile. Each output of the supernode gets random sizes
// for its tiles. Returns an empty plan if the layer where it would begin can't be cut.
inline compiler::graphite::ConfigOrder DrawPlan(qir::Graph& graph, std::mt19937& random) {
  using namespace compiler::graphite;  // NOLINT: plans and what they are made of
  std::vector<qir::Layer*> layers;
  for (qir::Layer& layer : graph) {
    layer.origin = graph.GetContext().CreateOrigin(layers.size(), "");
    layers.push_back(&layer);
  }
  // Choose how many tiles there are along each axis, and layers that can be cut in this way.
  const Tiler tiler(graph.GetContext());
  Grid grid;
  for (uint32_t& count : grid) count = random() % 2 ? 1 : 2 + random() % 3;
  const size_t begin = random() % layers.size(), maxLayers = 2 + random() % 8;
  size_t end = begin;
  const auto canBeCut = [&](const qir::Layer& layer) {
    return layer.Is<qir::OutputLayer>() || llvm::all_of(kAxes, [&](Axis axis) {
             return grid[axis] == 1 || tiler.CanTile(layer, axis);
           });
  };
  while (end < layers.size() && end - begin < maxLayers && canBeCut(*layers[end])) ++end;
  if (end == begin) return {};

  // Choose the sizes of the tiles.
  ConfigOrder::Supernode spec{int64_t(begin), int64_t(end - 1)};
  for (const SuperNode::Member& member :
       SuperNode(llvm::ArrayRef(layers).slice(begin, end - begin)).members) {
    const qir::Dimensions& dims = member.layer->GetOutput()->shape;
    if (!member.isOutput || dims.GetRank() != 4) continue;
    OutputTiling tiling{GetOperation(*member.layer)};
    for (const Axis axis : kAxes) {
      tiling.sizes[axis] = SplitWithGranule(dims[axis], 1 + random() % 3, grid[axis]);
      std::shuffle(tiling.sizes[axis].begin(), tiling.sizes[axis].end(), random);
    }
    spec.outputs.push_back(tiling);
  }
  return {{spec}};
}

}  // namespace quiren::test
