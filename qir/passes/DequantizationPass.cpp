#include "qir/passes/Passes.h"
#include "qir/passes/ResultConversion.h"

namespace quiren::qir {

bool DequantizationPass::Run(Graph& graph) {
  for (Layer& layer : graph) {
    if (!layer.HasSingleOutput() || layer.GetNumInputs() == 0 || layer.Is<DequantizeLayer>() ||
        ConvertsResult(layer, target)) {
      continue;
    }
    const Shape& input = layer.GetInput(0)->shape;
    const Shape& result = layer.GetOutput()->shape;
    if (!input.IsQuantized() || result.IsQuantized() || !IsFloat(result.type)) continue;
    SplitOffConversion<DequantizeLayer>(
        graph.GetContext(), layer, {input.type, result, input.GetScale(), input.GetZeroPoint()});
  }
  return true;
}

}  // namespace quiren::qir
