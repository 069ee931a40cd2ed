#include "proprietary/backends/zuna/legalization/TransposedConvolution.h"
#include "proprietary/backends/zuna/v1/legalization/Legalize.h"
#include "proprietary/backends/zuna/v1/passes/Passes.h"
#include "qir/Graph.h"

namespace quiren::zuna::V1_X {

bool CanonicalizeGraphPass::Run(qir::Graph& graph) {
  qir::Context& context = graph.GetContext();
  for (auto position = graph.begin(); position != graph.end();) {
    qir::Layer& layer = *position++;
    // The accelerator has a command for this one, and TransposeConvPass may still replace it.
    if (layer.Is<qir::TransposeConv2DVariant>()) continue;
    if (const auto* transposed = layer.As<qir::TransposeConv2DLayer>()) {
      auto builder = qir::GraphBuilder::Before(context, layer);
      qir::Layer* variant = CreateTransposeConv2DVariant(builder, *transposed);
      layer.GetOutput()->ReplaceAllUsesWith(variant->GetOutput());
      graph.Erase(&layer);
      continue;
    }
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
