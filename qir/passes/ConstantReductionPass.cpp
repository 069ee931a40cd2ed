#include <cstring>

#include "qir/Graph.h"
#include "qir/passes/Passes.h"

namespace quiren::qir {
namespace {

// Returns true if the constant has several elements and all are equal.
bool HasEqualElements(const Constant& constant) {
  const auto* bytes = static_cast<const char*>(constant.data);
  const size_t elementSize = GetDataTypeSize(constant.shape.type);
  // Each element equals the next if the data equals itself, shifted by one element.
  return bytes && elementSize != 0 && constant.size > elementSize &&
         std::memcmp(bytes, bytes + elementSize, constant.size - elementSize) == 0;
}

// Lets an element-wise layer read a scalar instead of the operand `operand`, if that is a constant
// with several elements, which are all equal, and if `other`, the layer's other operand, is as
// large as the result. Returns true if the operand was replaced.
bool ReplaceWithScalar(Context& context, Layer& layer, uint32_t operand, const Tensor& other) {
  const Constant* constant = AsConstant(layer.GetInput(operand));
  if (!constant || constant->shape.IsPerChannelQuantized() || !HasEqualElements(*constant)) {
    return false;
  }

  // If a scalar replaces the constant, the result gets the extents of `other`. So the constant must
  // stay if it makes the result larger than `other`. For example, if the constant is <4 x 8> and
  // `other` is <1 x 8>, the result is <4 x 8>, but with a scalar it would be <1 x 8>.
  const bool canBroadcastToOther =
      GetBroadcastMultiples(/*target=*/other.shape, /*source=*/constant->shape).has_value();
  if (!canBroadcastToOther) return false;

  // The scalar uses the data of the constant, but only its first element.
  const Shape scalar(constant->shape.type, {}, constant->shape.quant);
  layer.SetInput(operand, context.CreateConstant(scalar, constant->data));
  return true;
}

}  // namespace

// Replaces a constant operand of an element-wise layer with a scalar if the constant has several
// elements, which are all equal, and the other operand is as large as the result.
bool ConstantReductionPass::Run(Graph& graph) {
  for (Layer& layer : graph) {
    const auto* binary = layer.As<ElementWiseBase>();
    if (!binary) continue;
    Context& context = graph.GetContext();
    // Replace only one operand. With two scalars, none would have the extents of the result.
    if (!ReplaceWithScalar(context, layer, binary->firstOperand, *binary->GetSecondInput())) {
      ReplaceWithScalar(context, layer, binary->secondOperand, *binary->GetFirstInput());
    }
  }
  return true;
}

}  // namespace quiren::qir
