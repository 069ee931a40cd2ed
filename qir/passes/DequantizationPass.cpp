#include "qir/passes/Passes.h"
#include "qir/passes/ResultConversion.h"

namespace quiren::qir {

// Splits layers that read quantised data and write floats, unless the target can run them as they
// are. The layer then writes quantised data, and a new DequantizeLayer converts it to floats.
bool DequantizationPass::Run(Graph& graph) {
  for (Layer& layer : graph) {
    if (!layer.HasSingleOutput() || layer.GetNumInputs() == 0) continue;
    const Shape& input = layer.GetInput(0)->shape;
    const Shape& result = layer.GetOutput()->shape;
    if (!input.IsQuantized() || result.IsQuantized() || !IsFloat(result.type)) continue;
    // Don't split a DequantizeLayer itself, or a layer whose result the target converts to floats
    // while it computes the layer.
    if (layer.Is<DequantizeLayer>() || ConvertsResult(layer, target)) continue;

    // The network has no scale and zero point for the quantised result, so take those of the input.
    SplitOffConversion<DequantizeLayer>(
        graph.GetContext(), layer, {input.type, result, input.GetScale(), input.GetZeroPoint()});
  }
  return true;
}

}  // namespace quiren::qir
