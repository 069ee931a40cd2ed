#include "qir/passes/Passes.h"
#include "qir/passes/ResultConversion.h"

namespace quiren::qir {

bool MergeRequantizeIntoEwePass::Run(Graph& graph) {
  for (Layer& layer : graph) {
    if (!layer.Is<ElementWiseMaxLayer, ElementWiseMinLayer, AbsLayer, NegLayer, ReLULayer,
                  ReLU1Layer, ReLU6Layer>()) {
      continue;
    }
    Tensor& result = *layer.GetOutput();
    if (!result.shape.IsQuantized() || !result.HasSingleUse()) continue;
    auto* requantize = result.uses.begin()->user->As<RequantizeLayer>();
    if (requantize && GetDataTypeSize(requantize->GetOutput()->shape.type) ==
                          GetDataTypeSize(result.shape.type)) {
      AbsorbConversion(result, *requantize);
    }
  }
  return true;
}

}  // namespace quiren::qir
