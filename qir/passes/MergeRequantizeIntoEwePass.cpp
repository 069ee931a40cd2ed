#include "qir/LayerQueries.h"
#include "qir/passes/Passes.h"
#include "qir/passes/ResultConversion.h"

namespace quiren::qir {
namespace {

// Whether the type of the result cuts off numbers that `later`, which follows it, would hold.
bool CutsOff(const Layer& layer, const Shape& later) {
  const Shape& result = layer.GetOutput()->shape;
  if (IsWithinRange(later, result)) return false;
  // The others pick numbers of their operands, or one that lies between these and 0.
  return layer.Is<AbsLayer, NegLayer>() || !llvm::all_of(layer.GetInputs(), [&](auto& input) {
           return IsWithinRange(input.Get()->shape, result);
         });
}

}  // namespace

bool MergeRequantizeIntoEwePass::Run(Graph& graph) {
  for (Layer& layer : graph) {
    if (!layer.Is<ElementWiseMaxLayer, ElementWiseMinLayer, AbsLayer, NegLayer, ReLULayer,
                  ReLU1Layer, ReLU6Layer>()) {
      continue;
    }
    Tensor& result = *layer.GetOutput();
    if (!result.shape.IsQuantized() || !result.HasSingleUse()) continue;
    auto* requantize = result.uses.begin()->user->As<RequantizeLayer>();
    if (requantize &&
        GetDataTypeSize(requantize->GetOutput()->shape.type) ==
            GetDataTypeSize(result.shape.type) &&
        !CutsOff(layer, requantize->GetOutput()->shape)) {
      AbsorbConversion(result, *requantize);
    }
  }
  return true;
}

}  // namespace quiren::qir
