#include <fmt/format.h>

#include <iostream>

#include "common/Log.h"
#include "compiler/graphite/Agents.h"

namespace quiren::compiler::graphite {

using qir::Dimensions;
using qir::Layer;

// Plans to compute each image of a batch by itself, which options and log texts call BMP. The whole
// graph becomes one supernode: all layers are computed together, tile by tile. Each image is a
// tile.
void BMPAgent::Run() {
  if (graph.empty() || !graph.back().Is<qir::OutputLayer>()) {
    return LogWarning("The last layer should be OutputLayer when using BMP.");
  }
  // Each layer must be able to compute a single image of the batch. Each input of the graph must
  // have more than one image.
  for (const Layer& layer : graph) {
    if (layer.Is<qir::OutputLayer>() || tiler.CanTile(layer, Dimensions::N)) continue;
    return LogWarning("BMP failed: {} is not batch-tileable.", layer.GetKindName());
  }
  for (const qir::Input* input : graph.inputs) {
    if (!input->shape.empty() && input->shape[0] > 1) continue;
    return LogWarning("BMP aborted: Input shape in batch dimension should be greater than 1.");
  }

  // Layers that have to run in different groups can't be computed together.
  SuperNode node(GetLayersBetween(graph.front(), graph.back()));
  if (!HasSingleGroup(node)) {
    return LogError("BMP failed: 2+ H2O group id in one Supernode is not allowed.");
  }

  // Cut the batch into single images, and leave the other axes whole.
  const auto getTiles = [](const Layer& layer, Axis axis) {
    const uint32_t extent = layer.GetOutput()->shape[axis];
    if (axis != Dimensions::N) return Ranges{Range{0, extent}};
    return MakeRanges(std::vector<uint32_t>(extent, /*size=*/1));
  };
  if (!Plan(std::move(node), getTiles)) {
    LogWarning("BMP failed: The given graph cannot be built as a single SuperNode.");
  }
}

// Prints for each layer along which axes it can be cut into tiles: 1 for yes, 0 for no. Unlike
// other agents, this one makes no plans.
void CapsAgent::Run() {
  std::cout << "Dump tile capability of each layer...\n";
  const size_t width = std::to_string(graph.size() - 1).size();
  size_t position = 0;
  for (const Layer& layer : graph) {
    const uint32_t id = GetOperation(layer);
    const std::string name =
        fmt::format("{}<{}>", layer.GetKindName(),
                    id == qir::LayerOrigin::kUnknown ? std::string("Unknown") : std::to_string(id));
    const auto canTile = [&](Axis axis) { return int{tiler.CanTile(layer, axis)}; };
    std::cout << fmt::format("QIR[{:>{}}]: {:<28}: N:{}, H:{}, W:{}, C:{}\n", position++, width,
                             name, canTile(Dimensions::N), canTile(Dimensions::H),
                             canTile(Dimensions::W), canTile(Dimensions::C));
  }
  std::cout << "Dump tile capability done\n" << std::flush;
}

}  // namespace quiren::compiler::graphite
