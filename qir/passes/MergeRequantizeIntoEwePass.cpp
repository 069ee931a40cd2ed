#include "qir/LayerQueries.h"
#include "qir/passes/Passes.h"
#include "qir/passes/ResultConversion.h"

namespace quiren::qir {
namespace {

// The layer writes its result in one type, and a RequantizeLayer converts it to the type
// `requantized`. Returns true if the layer's type may cut off numbers that `requantized` could
// hold, such as those above 6. The network may rely on that limit, so the layer must keep its type.
bool CutsOffNumbers(const Layer& layer, const Shape& requantized) {
  const Shape& result = layer.GetOutput()->shape;

  // The layer's type can hold all numbers that `requantized` can hold.
  if (IsWithinRange(/*inner=*/requantized, /*outer=*/result)) return false;

  // These layers can make a positive number of a negative operand. The layer's type may not be able
  // to hold it, even if it can hold all operands.
  if (layer.Is<AbsLayer, NegLayer>()) return true;

  // The results of the other layers that this pass handles lie between 0 and an operand. If the
  // layer's type can hold all operands, it doesn't cut off anything.
  return !llvm::all_of(layer.GetInputs(), [&](const InputLink& input) {
    return IsWithinRange(input.Get()->shape, result);
  });
}

}  // namespace

// Removes a RequantizeLayer behind element-wise layers ("ewe") such as a maximum or a ReLU, unless
// the element size changes, or the type in between may cut off numbers. These layers then write
// their result in the type that the RequantizeLayer would have converted it to.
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

    // The layer can take over the new type if its elements are as large as before, and if no limit
    // gets lost.
    const Shape& requantized = requantize->GetOutput()->shape;
    const bool hasSameElementSize =
        GetDataTypeSize(requantized.type) == GetDataTypeSize(result.shape.type);
    if (hasSameElementSize && !CutsOffNumbers(layer, requantized)) {
      AbsorbConversion(result, *requantize);
    }
  }
  return true;
}

}  // namespace quiren::qir
