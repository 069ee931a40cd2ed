#include "proprietary/backends/zuna/legalization/TransposedConvolution.h"
#include "proprietary/backends/zuna/v1/passes/Passes.h"
#include "qir/Graph.h"

namespace quiren::zuna::V1_X {

// Replaces transposed convolutions by several small plain ones. Those for which that is impossible
// stay, since the accelerator also has a command for them.
bool TransposeConvPass::Run(qir::Graph& graph) {
  for (auto position = graph.begin(); position != graph.end();) {
    qir::Layer& layer = *position++;
    const auto* variant = layer.As<qir::TransposeConv2DVariant>();
    if (!variant || !CanDecomposeTransposeConv2DVariant(*variant)) continue;

    qir::LayerList layers = DecomposeTransposeConv2DVariant(graph.GetContext(), *variant);
    if (layers.empty()) continue;
    ReplaceLayerWith(layer, layers, layers.back().GetOutput(), /*copyAnnotations=*/false);
    graph.Erase(&layer);
  }
  return true;
}

}  // namespace quiren::zuna::V1_X
