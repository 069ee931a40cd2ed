#include "proprietary/backends/zuna/v3/legalization/Passes.h"

#include <cmath>

#include "proprietary/backends/zuna/FullyConnected.h"
#include "proprietary/backends/zuna/Requantization.h"
#include "proprietary/backends/zuna/v3/ElementWiseMultiplier.h"
#include "qir/Graph.h"

namespace quiren::zuna::V3_0 {
namespace {

// A product answers in a scale just above all that it can be, and a new layer behind it restores
// the one that it should have. Answers that one.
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

bool RequantizationPass::Run(qir::Graph& graph) {
  qir::Context& context = graph.GetContext();
  for (auto position = graph.begin(); position != graph.end(); ++position) {
    qir::Layer& layer = *position;
    if (!layer.HasSingleOutput() || !layer.GetOutput()->shape.IsQuantized()) continue;
    if (qir::Layer* last = AlignQuantisation(context, layer)) {
      position = PositionOf(last);
      continue;
    }
    if (!layer.Is<qir::ElementWiseMulLayer, qir::SquareLayer>()) continue;
    const qir::Shape& a = layer.GetInput(0)->shape;
    const qir::Shape& b = layer.GetInput(layer.GetNumInputs() - 1)->shape;
    if (!a.IsQuantized() || IsElwRequantRepresentable(a, layer.GetOutput()->shape, b)) continue;
    position = PositionOf(&RequantizeProduct(context, layer, a.GetScale() * b.GetScale()));
  }
  return true;
}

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
  ConnectConvolutions(
      graph, [](const qir::Conv2DLayer& layer) { return IsFullWindowConv(layer, 1 << 20); },
      [&](qir::FullyConnectedLayer& layer) { return questions.fitsBuffers(layer); });
  return true;
}

}  // namespace quiren::zuna::V3_0
