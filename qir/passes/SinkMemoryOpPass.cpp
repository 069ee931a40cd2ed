#include "qir/GraphBuilder.h"
#include "qir/passes/Passes.h"

namespace quiren::qir {
namespace {

constexpr uint32_t kMaxAcceleratorRank = 4;

// Whether the layer computes each element of its result only from the element of `input` at the
// same position, and from scalars. It then doesn't matter in which shape and order it gets the
// elements.
//
// `newRank` is the rank that `input` will have if the layer changes places with the memory
// operation before it. It must not exceed what accelerators support, unless the present rank does
// so already. Nor may a scalar have more axes, because the result would get them, too.
bool WorksOnSingleElements(const Layer& layer, const Tensor& input, uint32_t newRank) {
  if (!layer.HasSingleOutput() ||
      (newRank > kMaxAcceleratorRank && input.shape.GetRank() <= kMaxAcceleratorRank)) {
    return false;
  }
  const auto isScalar = [&](const Tensor* operand) {
    return HasSingleElement(operand->shape) && operand->shape.GetRank() <= newRank;
  };
  const Tensor& result = *layer.GetOutput();

  if (const auto* binary = layer.As<ElementWiseBase>()) {
    const Tensor* first = binary->GetFirstInput();
    const Tensor* other = first == &input ? binary->GetSecondInput() : first;
    return isScalar(other) && result.shape.dims() == input.shape.dims();
  }

  if (layer.GetInput(0) != &input) return false;
  if (layer.Is<PReluLayer>() ||
      (layer.Is<ChannelWiseBase>() && !layer.Is<ChannelWiseMulAddLayer>())) {
    const Tensor* channelValues = layer.GetInput(1);
    return isScalar(channelValues);
  }
  if (layer.Is<RequantizeLayer, QuantizeLayer, DequantizeLayer>()) {
    // Scales for each channel belong to positions along the last axis.
    return !input.shape.IsPerChannelQuantized() && !result.shape.IsPerChannelQuantized();
  }
  return layer.Is<ActivationBase, UnaryMathBase, CastLayer>() &&
         !layer.Is<EluLayer, SoftMaxLayer, LogSoftMaxLayer>();
}

void CopyElementType(Shape& shape, const Shape& source) {
  shape.type = source.type;
  shape.quant = source.quant;
}

// Asks whether targets support `memoryOp` and its user in the opposite order, in which the user has
// other extents and the memory operation may have other element types. `use` is the user's operand
// that reads the memory operation.
bool CanSwap(const SupportQuery& isSupported, const Layer& memoryOp, const InputLink& use) {
  if (!isSupported) return true;
  // A context frees its memory only as a whole, so the graph's would grow with every question.
  Context scratch;
  Graph candidate(scratch.GetModule());
  GraphBuilder builder(candidate);
  Layer* user = builder.Insert(builder.context.Clone(*use.user));
  Layer* movedOp = builder.Insert(builder.context.Clone(memoryOp));

  const size_t operand = &use - use.user->GetInputs().data();
  user->SetInput(operand, memoryOp.GetInput(0));
  user->GetOutput()->shape.SetDimensions(memoryOp.GetInput(0)->shape);
  movedOp->SetInput(0, user->GetOutput());
  CopyElementType(movedOp->GetOutput()->shape, user->GetOutput()->shape);
  return isSupported({&memoryOp, use.user}, candidate);
}

// Turns input -> memoryOp -> user into input -> user -> memoryOp. `user` is the only layer that
// reads the memory operation, by its operand `use`.
void Swap(Layer& memoryOp, Layer& user, InputLink& use) {
  Tensor* input = memoryOp.GetInput(0);
  Tensor* movedResult = memoryOp.GetOutput();
  Tensor* userResult = user.GetOutput();
  CopyElementType(movedResult->shape, userResult->shape);
  userResult->shape.SetDimensions(input->shape);

  use.Set(input);
  userResult->ReplaceAllUsesWith(movedResult);
  memoryOp.SetInput(0, userResult);
  // The memory operation moves, not the user, which may have operands that are computed between the
  // two.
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
  // From the last to the first, each sinks as far as it can.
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
