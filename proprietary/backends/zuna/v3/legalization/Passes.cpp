#include "proprietary/backends/zuna/v3/legalization/Passes.h"

#include <cmath>

#include "proprietary/backends/zuna/FullyConnected.h"
#include "proprietary/backends/zuna/Requantization.h"
#include "proprietary/backends/zuna/v3/ElementWiseMultiplier.h"
#include "qir/Graph.h"

namespace quiren::zuna::V3_0 {
namespace {

// Adds a layer that brings the result of `product` to the scale that the graph requires, because
// the engine can't do that while it multiplies. `scale` is the product of the operands' scales. The
// next float above `scale` becomes the scale of the result of `product`. So while the engine
// multiplies, it only rescales by a factor just below 1. Returns the new layer.
qir::Layer& RequantizeProduct(qir::Context& context, qir::Layer& product, float scale) {
  qir::OpResult* output = product.GetOutput();
  const qir::Shape required = output->shape;
  output->shape.quant =
      qir::QuantInfo(std::nextafter(scale, scale + 1), required.quant.GetZeroPoints());
  auto* requantize =
      qir::GraphBuilder::After(context, product).Create<qir::RequantizeLayer>(required, {output});
  output->ReplaceUsesExcept(requantize->GetOutput(), {requantize});
  return *requantize;
}

// Adds a layer that rescales the result of `layer` if `layer` is a quantized product that the
// engine can't bring to the scale of the result by itself. Returns the new layer, or nullptr if
// none is needed.
qir::Layer* RequantizeProductIfNecessary(qir::Context& context, qir::Layer& layer) {
  if (!layer.Is<qir::ElementWiseMulLayer, qir::SquareLayer>()) return nullptr;

  // A square has a single operand, which is both its first and its last one.
  const qir::Shape& first = layer.GetInput(0)->shape;
  const qir::Shape& second = layer.GetInput(layer.GetNumInputs() - 1)->shape;
  if (!first.IsQuantized() || IsElwRequantRepresentable(first, layer.GetOutput()->shape, second)) {
    return nullptr;
  }
  return &RequantizeProduct(context, layer, first.GetScale() * second.GetScale());
}

// Adds layers that rescale the operands or the result of `layer`, if the accelerator can't do that
// while it computes this layer. Returns the layer that computes the result now.
qir::Layer& RescaleSeparately(qir::Context& context, qir::Layer& layer) {
  if (qir::Layer* last = AlignQuantisation(context, layer)) return *last;
  if (qir::Layer* last = RequantizeProductIfNecessary(context, layer)) return *last;
  return layer;
}

}  // namespace

// Adds layers that rescale operands and results where the accelerator can't do that while it
// computes a layer with a quantized result.
bool RequantizationPass::Run(qir::Graph& graph) {
  for (auto position = graph.begin(); position != graph.end(); ++position) {
    qir::Layer& layer = *position;
    if (!layer.HasSingleOutput() || !layer.GetOutput()->shape.IsQuantized()) continue;
    qir::Layer& lastLayer = RescaleSeparately(graph.GetContext(), layer);
    position = PositionOf(&lastLayer);  // go on behind the new layers
  }
  return true;
}

// Replaces layers that ZUNA 3.0 can't run, or runs worse, by others that compute the same. Fails if
// there is no way to convert one of the layers to operations of ZUNA's engines.
bool CanonicalizeGraphPass::Run(qir::Graph& graph) {
  for (auto position = graph.begin(); position != graph.end();) {
    qir::Layer& layer = *position++;
    auto expansion = Legalize(graph.GetContext(), layer, options, questions);
    if (!expansion) return false;
    if (ReplaceLayerWith(layer, expansion->layers, expansion->results, /*copyAnnotations=*/true)) {
      graph.Erase(&layer);
    }
  }
  return true;
}

bool FCLikeConv2DToFCPass::Run(qir::Graph& graph) {
  constexpr uint32_t kProductLimit = 1 << 20;  // for each output
  ReplaceConvsByFullyConnected(
      graph, [](const qir::Conv2DLayer& layer) { return IsFullWindowConv(layer, kProductLimit); },
      [&](qir::FullyConnectedLayer& layer) { return questions.fitsBuffers(layer); });
  return true;
}

}  // namespace quiren::zuna::V3_0
