/*
 * Goes through the graph once and, for each layer with a single quantised output, chooses where to
 * requantise. Loads, resizes and 2-D pools get it on their inputs; concatenations, and
 * convolutions whose shifts are out of range, behind their output. The remaining layers go to
 * RequantizeMinMaxInputs.
 */
#include "proprietary/backends/zuna/OutputStage.h"
#include "proprietary/backends/zuna/Requantization.h"
#include "proprietary/backends/zuna/passes/Passes.h"
#include "qir/Graph.h"

namespace quiren::zuna::V1_X {
namespace {

bool ExceedsOutputStage(compiler::TargetId::Kind target, const qir::Layer& layer) {
  if (!layer.Is<qir::ConvolutionBase>()) return false;
  const qir::Shape &input = layer.GetInput(0)->shape, &weights = layer.GetInput(1)->shape;
  return input.IsQuantized() && weights.IsQuantized() &&
         !AreConvShiftsInRange(target, input.GetScale(), weights.quant.GetScales(),
                               layer.GetOutput()->shape.GetScale());
}

}  // namespace

bool RequantizationPass::Run(qir::Graph& graph) {
  qir::Context& context = graph.GetContext();
  for (auto position = graph.begin(); position != graph.end(); ++position) {
    qir::Layer& layer = *position;
    if (!layer.HasSingleOutput() || !layer.GetOutput()->shape.IsQuantized()) continue;
    if (layer.Is<qir::LoadLayer, qir::ResizeBase, qir::Pool2DBase>()) {
      RequantizeInputsToOutput(context, layer);
    } else if (layer.Is<qir::ConcatLayer>() || ExceedsOutputStage(target, layer)) {
      // The loop goes on behind the returned layer, so that this run doesn't visit it as well.
      position = PositionOf(&RequantizeOutputAfter(context, layer));
    } else {
      RequantizeMinMaxInputs(context, layer);
    }
  }
  return true;
}

}  // namespace quiren::zuna::V1_X
