#include "proprietary/backends/zuna/OutputStage.h"
#include "proprietary/backends/zuna/Requantization.h"
#include "proprietary/backends/zuna/v1/passes/Passes.h"
#include "qir/Graph.h"

namespace quiren::zuna::V1_X {
namespace {

// A convolution adds up products. Returns whether the accelerator can't bring these sums to the
// scale of the result: before ZUNA 2.0, it can't multiply them by 1 or more.
bool ExceedsOutputStage(compiler::TargetId::Kind target, const qir::Layer& layer) {
  if (!layer.Is<qir::ConvolutionBase>()) return false;
  const qir::Shape &input = layer.GetInput(0)->shape, &weights = layer.GetInput(1)->shape;
  return input.IsQuantized() && weights.IsQuantized() &&
         !AreConvShiftsInRange(target, input.GetScale(), weights.quant.GetScales(),
                               layer.GetOutput()->shape.GetScale());
}

}  // namespace

// Inserts RequantizeLayers, which convert from one scale to another, before or behind layers that
// can't bring their operands or their result to the scale that the model states.
bool RequantizationPass::Run(qir::Graph& graph) {
  qir::Context& context = graph.GetContext();
  for (auto position = graph.begin(); position != graph.end(); ++position) {
    qir::Layer& layer = *position;
    if (!layer.HasSingleOutput() || !layer.GetOutput()->shape.IsQuantized()) continue;

    // AlignQuantisation (unless it changes nothing) and RequantizeOutputAfter return the layer that
    // now computes the result. The loop goes on behind that layer.
    if (qir::Layer* last = AlignQuantisation(context, layer)) {
      position = PositionOf(last);
    } else if (ExceedsOutputStage(target, layer)) {
      position = PositionOf(&RequantizeOutputAfter(context, layer));
    }
  }
  return true;
}

}  // namespace quiren::zuna::V1_X
