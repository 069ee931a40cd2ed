#include "proprietary/backends/zuna/v3/legalization/Passes.h"

#include <cmath>

#include "proprietary/backends/zuna/FullyConnected.h"
#include "proprietary/backends/zuna/Requantization.h"
#include "proprietary/backends/zuna/v3/ElementWiseMultiplier.h"
#include "qir/Graph.h"

namespace quiren::zuna::V3_0 {
namespace {

// Lets a new layer rescale the result of a product, because the engine can't do that while it
// multiplies. `scale` is the product of the operands' scales. The result of the product gets a
// scale just above it, and the new layer converts it to the former scale. Returns the new layer.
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

}  // namespace

// Adds layers that rescale tensors where the accelerator can't do that while it computes a layer. A
// quantized tensor holds integers, and its scale tells which numbers they stand for. So a result
// must be rescaled if its scale isn't the one in which the layer computes.
bool RequantizationPass::Run(qir::Graph& graph) {
  qir::Context& context = graph.GetContext();
  for (auto position = graph.begin(); position != graph.end(); ++position) {
    qir::Layer& layer = *position;
    if (!layer.HasSingleOutput() || !layer.GetOutput()->shape.IsQuantized()) continue;
    // A layer that only moves or pools data can't rescale it. AlignQuantisation adds layers for
    // that.
    if (qir::Layer* last = AlignQuantisation(context, layer)) {
      position = PositionOf(last);
      continue;
    }

    // The scale of a product is the product of both scales. The engine can only convert it to some
    // scales of the result.
    if (!layer.Is<qir::ElementWiseMulLayer, qir::SquareLayer>()) continue;

    // A square has a single operand, which is both its first and its last one.
    const qir::Shape& first = layer.GetInput(0)->shape;
    const qir::Shape& second = layer.GetInput(layer.GetNumInputs() - 1)->shape;
    if (!first.IsQuantized() ||
        IsElwRequantRepresentable(first, layer.GetOutput()->shape, second)) {
      continue;
    }
    position = PositionOf(&RequantizeProduct(context, layer, first.GetScale() * second.GetScale()));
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
