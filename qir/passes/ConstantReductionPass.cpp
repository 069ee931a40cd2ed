#include <cstring>

#include "qir/Graph.h"
#include "qir/passes/Passes.h"

namespace quiren::qir {
namespace {

// Whether the constant has several elements and all are equal.
bool HasEqualElements(const Constant& constant) {
  const auto* bytes = static_cast<const char*>(constant.data);
  const size_t elementSize = GetDataTypeSize(constant.shape.type);
  // Each element equals the next if the data equals itself, shifted by one element.
  return bytes && elementSize != 0 && constant.size > elementSize &&
         std::memcmp(bytes, bytes + elementSize, constant.size - elementSize) == 0;
}

// Replaces the operand by a scalar if it is a constant whose elements are all equal. `other`, the
// layer's other operand, must have the extents of the result already, since a scalar doesn't
// contribute any. Returns whether the operand was replaced.
bool ReduceToScalar(Context& context, const Layer& layer, uint32_t operand, const Tensor& other) {
  const Constant* constant = AsConstant(layer.GetInput(operand));
  if (!constant || constant->shape.IsPerChannelQuantized() || !HasEqualElements(*constant) ||
      !GetBroadcastMultiples(other.shape, constant->shape)) {
    return false;
  }
  const Shape scalar(constant->shape.type, {}, constant->shape.quant);
  layer.SetInput(operand, context.CreateConstant(scalar, constant->data));
  return true;
}

}  // namespace

bool ConstantReductionPass::Run(Graph& graph) {
  for (Layer& layer : graph) {
    const auto* binary = layer.As<ElementWiseBase>();
    if (!binary) continue;
    Context& context = graph.GetContext();
    // Only one of them: with two scalars no operand would have the extents of the result.
    if (!ReduceToScalar(context, layer, binary->firstOperand, *binary->GetSecondInput())) {
      ReduceToScalar(context, layer, binary->secondOperand, *binary->GetFirstInput());
    }
  }
  return true;
}

}  // namespace quiren::qir
