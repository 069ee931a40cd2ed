#include "proprietary/backends/zuna/legalization/TransposedConvolution.h"
#include "proprietary/backends/zuna/v1/legalization/Legalize.h"
#include "proprietary/backends/zuna/v1/passes/Passes.h"
#include "qir/Graph.h"

namespace quiren::zuna::V1_X {

// Replaces each layer that the accelerator has no command for by layers that have one. Returns
// false if there are none for a layer.
bool CanonicalizeGraphPass::Run(qir::Graph& graph) {
  qir::Context& context = graph.GetContext();
  for (auto position = graph.begin(); position != graph.end();) {
    qir::Layer& layer = *position++;
    // Transposed convolutions become a variant of this layer, which the accelerator has a command
    // for. TransposeConvPass may replace the variant later.
    if (layer.Is<qir::TransposeConv2DVariant>()) continue;
    if (const auto* transposed = layer.As<qir::TransposeConv2DLayer>()) {
      auto builder = qir::GraphBuilder::Before(context, layer);
      qir::Layer* variant = CreateTransposeConv2DVariant(builder, *transposed);
      layer.GetOutput()->ReplaceAllUsesWith(variant->GetOutput());
      graph.Erase(&layer);
      continue;
    }

    // `expansion` has the new layers. It has none if the old layer can stay.
    auto expansion =
        Legalize(context, layer, settings.target, settings.options, settings.questions);
    if (!expansion) return false;
    if (ReplaceLayerWith(layer, expansion->layers, expansion->results, /*copyAnnotations=*/true)) {
      graph.Erase(&layer);
    }
  }
  return true;
}

}  // namespace quiren::zuna::V1_X
