#include "qir/LayerQueries.h"
#include "qir/passes/Passes.h"
#include "qir/passes/ResultConversion.h"

namespace quiren::qir {
namespace {

// `layer` writes its result in one type, and a RequantizeLayer then converts it to `finalType`.
// Returns true if the type in between may clamp numbers that `finalType` could hold. For example, a
// type for numbers from 0 to 6 acts as a ReLU6, and the network may rely on that.
bool MayClampInBetween(const Layer& layer, const Shape& finalType) {
  const Shape& typeInBetween = layer.GetOutput()->shape;
  const bool holdsFinalRange = IsWithinRange(/*inner=*/finalType, /*outer=*/typeInBetween);
  if (holdsFinalRange) return false;

  // If the operand's numbers lie between -10 and 2, these layers can return 10. So a type that
  // holds all numbers of the operand may still clamp their results.
  if (layer.Is<AbsLayer, NegLayer>()) return true;

  // The other layers that this pass handles, such as a maximum or a ReLU6, only return numbers of
  // their operands, or numbers nearer to 0. A type that holds all operands doesn't clamp those.
  for (const InputLink& operand : layer.GetInputs()) {
    const bool holdsOperand =
        IsWithinRange(/*inner=*/operand.Get()->shape, /*outer=*/typeInBetween);
    if (!holdsOperand) return true;
  }
  return false;
}

}  // namespace

// Removes a RequantizeLayer behind an element-wise layer ("ewe") such as a maximum or a ReLU. The
// layer then writes its result in the type that the RequantizeLayer would have converted it to.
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

    // The RequantizeLayer stays if it changes the size of the elements.
    const Shape& finalType = requantize->GetOutput()->shape;
    if (GetDataTypeSize(finalType.type) != GetDataTypeSize(result.shape.type)) continue;

    // The RequantizeLayer also stays if the present type of `result` may clamp numbers, as a ReLU6
    // does. Without that type, the network might compute something else.
    if (MayClampInBetween(layer, finalType)) continue;
    AbsorbConversion(result, *requantize);
  }
  return true;
}

}  // namespace quiren::qir
