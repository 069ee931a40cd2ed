#pragma once

#include <random>

#include "compiler/graphite/Agent.h"

namespace quiren::test {

// A run of layers that can be cut along some axes, and what to make of it.
inline compiler::graphite::ConfigOrder DrawPlan(qir::Graph& graph, std::mt19937& random) {
  using namespace compiler::graphite;  // NOLINT: plans and what they are made of
  std::vector<qir::Layer*> layers;
  for (qir::Layer& layer : graph) {
    layer.origin = graph.GetContext().CreateOrigin(layers.size(), "");
    layers.push_back(&layer);
  }
  const Tiler tiler(graph.GetContext());
  Grid grid;
  for (uint32_t& count : grid) count = random() % 2 ? 1 : 2 + random() % 3;
  const size_t begin = random() % layers.size(), longest = 2 + random() % 8;
  size_t end = begin;
  const auto canBeCut = [&](const qir::Layer& layer) {
    return layer.Is<qir::OutputLayer>() || llvm::all_of(kAxes, [&](Axis axis) {
             return grid[axis] == 1 || tiler.CanTile(layer, axis);
           });
  };
  while (end < layers.size() && end - begin < longest && canBeCut(*layers[end])) ++end;
  if (end == begin) return {};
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
