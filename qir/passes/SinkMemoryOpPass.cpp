#include "qir/GraphBuilder.h"
#include "qir/passes/Passes.h"

namespace quiren::qir {
namespace {

// Whether the layer computes each element of its result from the element at the same place of
// `input`, one of its operands, and from nothing else that depends on the place. It must go on to
// do so when its data has `rank` axes: a scalar with more of them would give the result its rank,
// and accelerators take no more than four.
bool WorksOnSingleElements(const Layer& layer, const Tensor& input, uint32_t rank) {
  if (!layer.HasSingleOutput() || (rank > 4 && input.shape.GetRank() <= 4)) return false;
  const auto isScalar = [&](const Tensor* operand) {
    return HasSingleElement(operand->shape) && operand->shape.GetRank() <= rank;
  };
  const Tensor& result = *layer.GetOutput();
  if (const auto* binary = layer.As<ElementWiseBase>()) {
    const Tensor* first = binary->GetFirstInput();
    return isScalar(first == &input ? binary->GetSecondInput() : first) &&
           result.shape.dims() == input.shape.dims();
  }
  if (layer.GetInput(0) != &input) return false;
  if (layer.Is<PReluLayer>() ||
      (layer.Is<ChannelWiseBase>() && !layer.Is<ChannelWiseMulAddLayer>())) {
    return isScalar(layer.GetInput(1));
  }
  if (layer.Is<RequantizeLayer, QuantizeLayer, DequantizeLayer>()) {
    return !input.shape.IsPerChannelQuantized() && !result.shape.IsPerChannelQuantized();
  }
  return layer.Is<ActivationBase, UnaryMathBase, CastLayer>() &&
         !layer.Is<EluLayer, SoftMaxLayer, LogSoftMaxLayer>();
}

void SetElementType(Shape& shape, const Shape& other) {
  shape.type = other.type;
  shape.quant = other.quant;
}

// Whether the same can be done in the other order, where each gets other extents or elements.
bool CanSwap(const SupportQuery& isSupported, const Layer& memoryOp, const InputLink& use) {
  if (!isSupported) return true;
  Context scratch;  // the graph's would keep the memory of every question
  Graph candidate(scratch.GetModule());
  GraphBuilder builder(candidate);
  Layer* user = builder.Insert(builder.context.Clone(*use.user));
  Layer* moved = builder.Insert(builder.context.Clone(memoryOp));
  user->SetInput(&use - use.user->GetInputs().data(), memoryOp.GetInput(0));
  user->GetOutput()->shape.SetDimensions(memoryOp.GetInput(0)->shape);
  moved->SetInput(0, user->GetOutput());
  SetElementType(moved->GetOutput()->shape, user->GetOutput()->shape);
  return isSupported({&memoryOp, use.user}, candidate);
}

// Lets `user`, the only reader of `memoryOp`, work on what that one reads, and `memoryOp` on its
// result.
void Swap(Layer& memoryOp, Layer& user, InputLink& use) {
  Tensor* moved = memoryOp.GetOutput();
  Tensor* computed = user.GetOutput();
  Tensor* input = memoryOp.GetInput(0);
  SetElementType(moved->shape, computed->shape);
  computed->shape.SetDimensions(input->shape);
  use.Set(input);
  computed->ReplaceAllUsesWith(moved);
  memoryOp.SetInput(0, computed);
  // Not the other way round: the user may read something that is computed between the two.
  LayerList& list = *user.GetOwner();
  list.MoveBefore(++PositionOf(&user), *memoryOp.GetOwner(), &memoryOp);
}

}  // namespace

bool SinkMemoryOpPass::IsMemoryOp(const Layer& layer) const {
  return layer.Is<ReshapeLayer, TransposeLayer>();
}

bool SinkMemoryOpPass::Run(Graph& graph) {
  llvm::SmallVector<Layer*, 16> memoryOps;
  for (Layer& layer : graph) {
    if (IsMemoryOp(layer)) memoryOps.push_back(&layer);
  }
  while (!memoryOps.empty()) {
    Layer& memoryOp = *memoryOps.back();
    const Tensor& result = *memoryOp.GetOutput();
    if (result.HasSingleUse()) {
      InputLink& use = *result.uses.begin();
      if (WorksOnSingleElements(*use.user, result, memoryOp.GetInput(0)->shape.GetRank()) &&
          CanSwap(isSupported, memoryOp, use)) {
        Swap(memoryOp, *use.user, use);
        continue;
      }
    }
    memoryOps.pop_back();
  }
  return true;
}

}  // namespace quiren::qir
