#include "proprietary/backends/zuna/v3/legalization/Passes.h"

#include <cmath>

#include "proprietary/backends/zuna/FullyConnected.h"
#include "proprietary/backends/zuna/Requantization.h"
#include "proprietary/backends/zuna/v3/ElementWiseMultiplier.h"
#include "qir/Graph.h"

namespace quiren::zuna::V3_0 {
namespace {

// Rescales the result of a product in two steps. The product gets a scale just above `scale`, the
// product of its operands' scales, which the engine can always compute. A new layer behind it
// rescales the result to its former scale. Returns the new layer.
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

    // A square has one operand, which is both factors.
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
  ConnectConvolutions(
      graph, [](const qir::Conv2DLayer& layer) { return IsFullWindowConv(layer, kProductLimit); },
      [&](qir::FullyConnectedLayer& layer) { return questions.fitsBuffers(layer); });
  return true;
}

}  // namespace quiren::zuna::V3_0
