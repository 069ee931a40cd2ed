#include "qir/LayerQueries.h"
#include "qir/passes/Passes.h"
#include "qir/passes/ResultConversion.h"

namespace quiren::qir {
namespace {

// Whether the layer's present result type can cut off numbers that `requantized`, the type behind
// it, would hold. The network may rely on that limit, which would be lost without the present type.
bool CutsOffNumbers(const Layer& layer, const Shape& requantized) {
  const Shape& result = layer.GetOutput()->shape;
  if (IsWithinRange(requantized, result)) return false;
  // A negative operand can become a positive number beyond the range of the result.
  if (layer.Is<AbsLayer, NegLayer>()) return true;
  // Results of the other layers lie between 0 and their operands. If the present type holds all
  // numbers of the operands, it doesn't cut off any.
  return !llvm::all_of(layer.GetInputs(), [&](const InputLink& input) {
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
    if (!requantize) continue;
    const Shape& requantized = requantize->GetOutput()->shape;
    if (GetDataTypeSize(requantized.type) == GetDataTypeSize(result.shape.type) &&
        !CutsOffNumbers(layer, requantized)) {
      AbsorbConversion(result, *requantize);
    }
  }
  return true;
}

}  // namespace quiren::qir
