#include "proprietary/backends/zuna/legalization/TransposedConvolution.h"
#include "proprietary/backends/zuna/v1/legalization/Legalize.h"
#include "proprietary/backends/zuna/v1/passes/Passes.h"
#include "qir/Graph.h"

namespace quiren::zuna::V1_X {

// Replaces a transposed convolution by a TransposeConv2DVariant, which the accelerator has a
// command for. It computes the same by inserting zeros between the pixels of its input.
static void ReplaceByVariant(qir::Graph& graph, qir::TransposeConv2DLayer& layer) {
  auto builder = qir::GraphBuilder::Before(graph.GetContext(), layer);
  qir::Layer* variant = CreateTransposeConv2DVariant(builder, layer);
  layer.GetOutput()->ReplaceAllUsesWith(variant->GetOutput());
  graph.Erase(&layer);
}

// Replaces the layer by others if Legalize returns some, for example because the accelerator has no
// command for the layer. Returns false if the accelerator can't compute the layer at all.
static bool ReplaceIfNeeded(qir::Graph& graph, qir::Layer& layer, const PassSettings& settings) {
  auto expansion =
      Legalize(graph.GetContext(), layer, settings.target, settings.options, settings.questions);
  if (!expansion) return false;
  const bool hasCommand = expansion->layers.empty();
  if (hasCommand) return true;
  ReplaceLayerWith(layer, expansion->layers, expansion->results, /*copyAnnotations=*/true);
  graph.Erase(&layer);
  return true;
}

// Replaces layers that the accelerator can't run as they are, for example because it has no command
// for them, by layers that it can run. Returns false if that is impossible for a layer.
bool CanonicalizeGraphPass::Run(qir::Graph& graph) {
  for (auto position = graph.begin(); position != graph.end();) {
    qir::Layer& layer = *position++;

    // The accelerator has no command for a TransposeConv2DLayer, but one for the equivalent
    // TransposeConv2DVariant.
    if (layer.Is<qir::TransposeConv2DVariant>()) continue;
    if (auto* transposed = layer.As<qir::TransposeConv2DLayer>()) {
      ReplaceByVariant(graph, *transposed);
    } else if (!ReplaceIfNeeded(graph, layer, settings)) {
      return false;
    }
  }
  return true;
}

}  // namespace quiren::zuna::V1_X
