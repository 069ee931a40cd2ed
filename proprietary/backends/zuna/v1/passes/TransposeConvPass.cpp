#include "proprietary/backends/zuna/legalization/TransposedConvolution.h"
#include "proprietary/backends/zuna/v1/passes/Passes.h"
#include "qir/Graph.h"

namespace quiren::zuna::V1_X {

// Replaces transposed convolutions by several small plain ones. Where that is impossible, the layer
// stays, since the accelerator has a command for it.
bool TransposeConvPass::Run(qir::Graph& graph) {
  for (auto position = graph.begin(); position != graph.end();) {
    qir::Layer& layer = *position++;
    // CanonicalizeGraphPass has replaced all transposed convolutions by layers of this class.
    const auto* transposed = layer.As<qir::TransposeConv2DVariant>();
    if (!transposed || !CanDecomposeTransposeConv2DVariant(*transposed)) continue;

    qir::LayerList newLayers = DecomposeTransposeConv2DVariant(graph.GetContext(), *transposed);
    if (newLayers.empty()) continue;  // impossible: a small convolution would have no input
    // The last layer joins the results of the small convolutions.
    qir::Tensor* result = newLayers.back().GetOutput();
    ReplaceLayerWith(layer, newLayers, result, /*copyAnnotations=*/false);
    graph.Erase(&layer);
  }
  return true;
}

}  // namespace quiren::zuna::V1_X
