#include <fmt/format.h>

#include <iostream>

#include "common/Log.h"
#include "compiler/graphite/Agents.h"

namespace quiren::compiler::graphite {

using qir::Dimensions;
using qir::Layer;

void BMPAgent::Run() {
  if (graph.empty() || !graph.back().Is<qir::OutputLayer>()) {
    return LogWarning("The last layer should be OutputLayer when using BMP.");
  }
  for (const Layer& layer : graph) {
    if (layer.Is<qir::OutputLayer>() || tiler.CanTile(layer, Dimensions::N)) continue;
    return LogWarning("BMP failed: {} is not batch-tileable.", layer.GetKindName());
  }
  for (const qir::Input* input : graph.inputs) {
    if (!input->shape.empty() && input->shape[0] > 1) continue;
    return LogWarning("BMP aborted: Input shape in batch dimension should be greater than 1.");
  }

  SuperNode node(GetLayersBetween(graph.front(), graph.back()));
  if (!HasSingleGroup(node)) {
    return LogError("BMP failed: 2+ H2O group id in one Supernode is not allowed.");
  }
  const bool isPlanned = Plan(std::move(node), [](const Layer& layer, Axis axis) {
    const uint32_t extent = layer.GetOutput()->shape[axis];
    if (axis == Dimensions::N) return MakeRanges(std::vector(extent, /*size=*/1u));
    return MakeRanges(extent);
  });
  if (!isPlanned) {
    LogWarning("BMP failed: The given graph cannot be built as a single SuperNode.");
  }
}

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
