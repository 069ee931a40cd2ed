#include "qir/passes/Passes.h"
#include "qir/passes/ResultConversion.h"

namespace quiren::qir {

// Splits layers that read floats and write a quantised result, unless the target can run them as
// they are. The layer then writes floats, and a new QuantizeLayer converts them.
bool QuantizationPass::Run(Graph& graph) {
  for (Layer& layer : graph) {
    if (!layer.HasSingleOutput() || layer.GetNumInputs() == 0) continue;
    const Shape& input = layer.GetInput(0)->shape;
    const Shape& result = layer.GetOutput()->shape;
    if (input.IsQuantized() || !IsFloat(input.type) || !result.IsQuantized()) continue;
    // Don't split a QuantizeLayer itself, or a layer whose result the target quantises while it
    // computes the layer.
    if (layer.Is<QuantizeLayer>() || ConvertsResult(layer, target)) continue;

    // Let the layer write floats of the same type as its input, and add a QuantizeLayer behind it.
    const Shape floatResult(input.type, /*dims=*/result);
    SplitOffConversion<QuantizeLayer>(graph.GetContext(), layer, /*computedType=*/floatResult);
  }
  return true;
}

}  // namespace quiren::qir
