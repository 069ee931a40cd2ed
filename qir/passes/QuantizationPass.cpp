#include "qir/passes/Passes.h"
#include "qir/passes/ResultConversion.h"

namespace quiren::qir {

bool QuantizationPass::Run(Graph& graph) {
  for (Layer& layer : graph) {
    if (!layer.HasSingleOutput() || layer.GetNumInputs() == 0 || layer.Is<QuantizeLayer>() ||
        ConvertsResult(layer, target)) {
      continue;
    }
    const Shape& input = layer.GetInput(0)->shape;
    const Shape& result = layer.GetOutput()->shape;
    if (input.IsQuantized() || !IsFloat(input.type) || !result.IsQuantized()) continue;
    SplitOffConversion<QuantizeLayer>(graph.GetContext(), layer, {input.type, result});
  }
  return true;
}

}  // namespace quiren::qir
