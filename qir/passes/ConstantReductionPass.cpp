#include <cstring>

#include "qir/Graph.h"
#include "qir/passes/Passes.h"

namespace quiren::qir {
namespace {

bool HasEqualElements(const Constant& constant) {
  const auto* bytes = static_cast<const char*>(constant.data);
  const size_t element = GetDataTypeSize(constant.shape.type);
  return bytes && element != 0 && constant.size > element &&
         std::memcmp(bytes, bytes + element, constant.size - element) == 0;
}

// Makes the operand a scalar if it is a constant of one value. The other operand must have the
// result's extents already: the scalar no longer brings any.
bool Reduce(Context& context, const Layer& layer, uint32_t operand, const Tensor& other) {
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
    // Both at once would leave no operand with the result's extents.
    if (!Reduce(context, layer, binary->firstOperand, *binary->GetSecondInput())) {
      Reduce(context, layer, binary->secondOperand, *binary->GetFirstInput());
    }
  }
  return true;
}

}  // namespace quiren::qir
