#include "proprietary/backends/zuna/OutputStage.h"
#include "proprietary/backends/zuna/Requantization.h"
#include "proprietary/backends/zuna/v1/passes/Passes.h"
#include "qir/Graph.h"

namespace quiren::zuna::V1_X {
namespace {

// A convolution or fully connected layer computes sums of products, and multiplies them by a factor
// to bring them to the scale of its result. Before ZUNA 2.0, this factor must be below 1. Returns
// whether the layer breaks this rule.
bool CannotRescaleSums(compiler::TargetId::Kind target, const qir::Layer& layer) {
  if (!layer.Is<qir::ConvolutionBase>()) return false;
  const qir::Shape &input = layer.GetInput(0)->shape, &weights = layer.GetInput(1)->shape;
  return input.IsQuantized() && weights.IsQuantized() &&
         !AreConvShiftsInRange(target, input.GetScale(), weights.quant.GetScales(),
                               layer.GetOutput()->shape.GetScale());
}

// Inserts conversions before or behind the layer if it can't reach the scale of its result by
// itself. Returns the layer that computes this result from now on.
qir::Layer& ConvertScales(qir::Context& context, compiler::TargetId::Kind target,
                          qir::Layer& layer) {
  // AlignQuantisation inserts the conversions for some kinds of layers, such as concatenations and
  // pools. For all others, it returns nullptr.
  if (qir::Layer* last = AlignQuantisation(context, layer)) return *last;
  return CannotRescaleSums(target, layer) ? RequantizeOutputAfter(context, layer) : layer;
}

}  // namespace

// Inserts conversions from one scale to another, where a layer can't bring its operands or its
// result to the scale that the model states.
bool RequantizationPass::Run(qir::Graph& graph) {
  for (auto position = graph.begin(); position != graph.end(); ++position) {
    qir::Layer& layer = *position;
    const bool isQuantized = layer.HasSingleOutput() && layer.GetOutput()->shape.IsQuantized();
    if (!isQuantized) continue;
    qir::Layer& last = ConvertScales(graph.GetContext(), target, layer);
    position = PositionOf(&last);  // leaves out the new layers
  }
  return true;
}

}  // namespace quiren::zuna::V1_X
