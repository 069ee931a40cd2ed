#include "proprietary/backends/zuna/OutputStage.h"
#include "proprietary/backends/zuna/Requantization.h"
#include "proprietary/backends/zuna/v1/passes/Passes.h"
#include "qir/Graph.h"

namespace quiren::zuna::V1_X {
namespace {

// Returns whether a convolution's sums can't be brought to the scale of its result, because the
// output stage has no shift for that: before ZUNA 2.0, it can't multiply by 1 or more.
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
    // Go on behind the layers that were inserted.
    if (qir::Layer* last = AlignQuantisation(context, layer)) {
      position = PositionOf(last);
    } else if (ExceedsOutputStage(target, layer)) {
      position = PositionOf(&RequantizeOutputAfter(context, layer));
    }
  }
  return true;
}

}  // namespace quiren::zuna::V1_X
