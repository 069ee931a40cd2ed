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

// Replaces an operand of an element-wise layer with a scalar if it is a constant whose elements are
// all equal, so that the layer reads a single number. `other` is the layer's other operand. Returns
// true if the operand was replaced.
bool ReduceToScalar(Context& context, const Layer& layer, uint32_t operand, const Tensor& other) {
  const Constant* constant = AsConstant(layer.GetInput(operand));
  if (!constant || constant->shape.IsPerChannelQuantized() || !HasEqualElements(*constant)) {
    return false;
  }

  // The result is as large as the larger operand. If that is the constant, it must stay. The
  // multiples exist only if the constant can be repeated to have the extents of `other`.
  const bool isOtherAsLarge = GetBroadcastMultiples(other.shape, constant->shape).has_value();
  if (!isOtherAsLarge) return false;
  const Shape scalar(constant->shape.type, {}, constant->shape.quant);
  layer.SetInput(operand, context.CreateConstant(scalar, constant->data));
  return true;
}

}  // namespace

// Replaces a constant operand of an element-wise layer with a scalar if all of its elements are
// equal, and the other operand is as large as the result.
bool ConstantReductionPass::Run(Graph& graph) {
  for (Layer& layer : graph) {
    const auto* binary = layer.As<ElementWiseBase>();
    if (!binary) continue;
    Context& context = graph.GetContext();
    // Replace only one operand. With two scalars, none would have the extents of the result.
    if (!ReduceToScalar(context, layer, binary->firstOperand, *binary->GetSecondInput())) {
      ReduceToScalar(context, layer, binary->secondOperand, *binary->GetFirstInput());
    }
  }
  return true;
}

}  // namespace quiren::qir
