#include "qir/LayerQueries.h"
#include "qir/passes/Passes.h"
#include "qir/passes/ResultConversion.h"

namespace quiren::qir {

bool MergeQuantizationRelatedOpsIntoConvPass::Run(Graph& graph) {
  constexpr uint32_t kFilter = 1;  // operand of a convolution
  for (Layer& layer : graph) {
    if (!CanConvertResult(layer, target) || !layer.GetOutput()->HasSingleUse()) continue;
    Tensor& result = *layer.GetOutput();
    Layer& reader = *result.uses.begin()->user;
    // A convolution with the annotation "IsDummyConv" was added by the ZUNA backend, and does
    // nothing but convert.
    if (!reader.Is<DequantizeLayer, QuantizeLayer, RequantizeLayer>() &&
        !reader.annotations.Find("IsDummyConv")) {
      continue;
    }
    const Shape& input = layer.GetInput(0)->shape;
    const Shape& filter = layer.GetInput(kFilter)->shape;
    const Shape& converted = reader.GetOutput()->shape;
    if (IsWithinRange(converted, result.shape) &&
        outputStage.canRequantize(input, filter, converted) &&
        !outputStage.exceedsAccumulator(input, filter, converted)) {
      AbsorbConversion(result, reader);
    }
  }
  return true;
}

}  // namespace quiren::qir
