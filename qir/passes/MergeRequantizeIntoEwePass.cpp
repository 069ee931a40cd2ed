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

  // The result of an AbsLayer or NegLayer can lie outside the range of the operand: if this range
  // is -10 to 2, the result can be 10. So return true: `typeInBetween` may clamp the result even if
  // it can hold all numbers of the operand.
  if (layer.Is<AbsLayer, NegLayer>()) return true;

  // Except for AbsLayer and NegLayer, the results of all layers that this pass handles stay within
  // the range of the operands: a maximum returns a number from an operand, and a ReLU6 turns 8 into
  // 6. So if `typeInBetween` can hold all numbers of each operand, it can also hold all results.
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

    // The RequantizeLayer also stays if the present type of `result` may clamp numbers, since the
    // network may rely on that. For example, a type for numbers from 0 to 6 turns 8 into 6. If the
    // layer wrote `finalType` directly, its result could be 8.
    if (MayClampInBetween(layer, finalType)) continue;
    AbsorbConversion(result, *requantize);
  }
  return true;
}

}  // namespace quiren::qir
