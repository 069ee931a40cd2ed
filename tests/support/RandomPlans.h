#pragma once

#include <random>

#include "compiler/graphite/Agent.h"

namespace quiren::test {

// Returns a random order for the planner (graphite), which tells it how to cut `graph` into tiles.
// The order has one supernode: successive layers of the graph that are computed together, tile by
// tile. Each output of the supernode gets random sizes for its tiles. Returns an empty order if the
// layer where the supernode would begin can't be cut.
inline compiler::graphite::ConfigOrder DrawPlan(qir::Graph& graph, std::mt19937& random) {
  using namespace compiler::graphite;  // NOLINT: plans and what they are made of

  // Give each layer a number, by which the order names it.
  std::vector<qir::Layer*> layers;
  for (qir::Layer& layer : graph) {
    layer.origin = graph.GetContext().CreateOrigin(layers.size(), "");
    layers.push_back(&layer);
  }

  // Choose how many tiles there are along each axis: in half of the cases 1, else 2 to 4.
  Grid grid;
  for (uint32_t& count : grid) count = random() % 2 ? 1 : 2 + random() % 3;

  // Choose the supernode: up to 9 layers from a random one on. It ends earlier, in front of the
  // first layer that can't be cut along all axes that have several tiles.
  const Tiler tiler(graph.GetContext());
  const size_t begin = random() % layers.size(), maxLayers = 2 + random() % 8;
  size_t end = begin;
  const auto canBeCut = [&](const qir::Layer& layer) {
    return layer.Is<qir::OutputLayer>() || llvm::all_of(kAxes, [&](Axis axis) {
             return grid[axis] == 1 || tiler.CanTile(layer, axis);
           });
  };
  while (end < layers.size() && end - begin < maxLayers && canBeCut(*layers[end])) ++end;
  if (end == begin) return {};

  // Choose the sizes of the tiles for each result that has four axes and is read outside the
  // supernode. The sizes are shuffled, so that smaller tiles can also come first.
  ConfigOrder::Supernode spec{int64_t(begin), int64_t(end - 1)};
  for (const SuperNode::Member& member :
       SuperNode(llvm::ArrayRef(layers).slice(begin, end - begin)).members) {
    const qir::Dimensions& dims = member.layer->GetOutput()->shape;
    if (!member.isOutput || dims.GetRank() != 4) continue;
    OutputTiling tiling{GetOperation(*member.layer)};
    for (const Axis axis : kAxes) {
      tiling.sizes[axis] = SplitWithGranule(dims[axis], /*granule=*/1 + random() % 3, grid[axis]);
      std::shuffle(tiling.sizes[axis].begin(), tiling.sizes[axis].end(), random);
    }
    spec.outputs.push_back(tiling);
  }
  return {{spec}};
}

}  // namespace quiren::test
