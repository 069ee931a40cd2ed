#include "qir/GraphBuilder.h"
#include "qir/passes/Passes.h"

namespace quiren::qir {
namespace {

constexpr uint32_t kMaxAcceleratorRank = 4;

// Returns true if the layer computes each element of its result only from the element of `input` at
// the same position, and from scalars. Then it doesn't matter in which shape and order the layer
// gets the elements, so it can change places with the memory operation (such as a reshape) that
// computes `input`.
//
// `newRank` is the number of axes that the layer's input will have after that.
bool WorksOnSingleElements(const Layer& layer, const Tensor& input, uint32_t newRank) {
  // Accelerators may support the layer now, but not with more than four axes.
  const bool getsTooManyAxes =
      newRank > kMaxAcceleratorRank && input.shape.GetRank() <= kMaxAcceleratorRank;
  if (!layer.HasSingleOutput() || getsTooManyAxes) return false;

  // A single element can have several axes, such as <1 x 1 x 1>. If it has more than the new input,
  // the result would get them, too.
  const auto isScalar = [&](const Tensor* operand) {
    return HasSingleElement(operand->shape) && operand->shape.GetRank() <= newRank;
  };
  const Tensor& result = *layer.GetOutput();

  // In a layer with two operands, such as an addition, the other one must be a scalar.
  if (const auto* binary = layer.As<ElementWiseBase>()) {
    const Tensor* first = binary->GetFirstInput();
    const Tensor* other = first == &input ? binary->GetSecondInput() : first;
    return isScalar(other) && result.shape.dims() == input.shape.dims();
  }

  if (layer.GetInput(0) != &input) return false;

  // These layers have an operand with values for the channels. It must be a single one for all.
  if (layer.Is<PReluLayer>() ||
      (layer.Is<ChannelWiseBase>() && !layer.Is<ChannelWiseMulAddLayer>())) {
    const Tensor* channelValues = layer.GetInput(1);
    return isScalar(channelValues);
  }
  if (layer.Is<RequantizeLayer, QuantizeLayer, DequantizeLayer>()) {
    // If channels have scales of their own, the layer depends on the position along the last axis.
    return !input.shape.IsPerChannelQuantized() && !result.shape.IsPerChannelQuantized();
  }
  // A soft-max computes each element from all those along an axis. An EluLayer doesn't, but also
  // stays where it is.
  return layer.Is<ActivationBase, UnaryMathBase, CastLayer>() &&
         !layer.Is<EluLayer, SoftMaxLayer, LogSoftMaxLayer>();
}

// Gives `shape` the element type and the quantisation of `source`. Its extents stay.
void CopyElementType(Shape& shape, const Shape& source) {
  shape.type = source.type;
  shape.quant = source.quant;
}

// Returns true if targets support a memory operation and the layer that reads its result in the
// opposite order. That layer then has other extents, and the memory operation may have other
// element types. `use` is the operand by which the layer reads the memory operation.
bool CanSwap(const SupportQuery& isSupported, const Layer& memoryOp, const InputLink& use) {
  if (!isSupported) return true;

  // Build the two layers in a context of their own. A context frees its memory only as a whole, so
  // that of the graph would grow with every question.
  Context scratch;
  Graph candidate(scratch.GetModule());
  GraphBuilder builder(candidate);
  Layer* user = builder.Insert(builder.context.Clone(*use.user));
  Layer* movedOp = builder.Insert(builder.context.Clone(memoryOp));

  // The user now comes first: it reads the input of the memory operation, and its result has the
  // extents of that input. The memory operation gets the element type of the user's result.
  const size_t operand = &use - use.user->GetInputs().data();
  user->SetInput(operand, memoryOp.GetInput(0));
  user->GetOutput()->shape.SetDimensions(memoryOp.GetInput(0)->shape);
  movedOp->SetInput(0, user->GetOutput());
  CopyElementType(movedOp->GetOutput()->shape, user->GetOutput()->shape);
  return isSupported({&memoryOp, use.user}, candidate);
}

// Lets a memory operation and the layer `user`, which reads its result, change places: instead of
//   input -> memoryOp -> user     the graph then has
//   input -> user -> memoryOp
// `user` must be the only layer that reads the memory operation. It does so by its operand `use`.
void Swap(Layer& memoryOp, Layer& user, InputLink& use) {
  Tensor* input = memoryOp.GetInput(0);
  Tensor* movedResult = memoryOp.GetOutput();
  Tensor* userResult = user.GetOutput();

  // The result of the memory operation takes the place of the user's result, so it gets its element
  // type. The user's result keeps that type, but now has the extents of `input`.
  CopyElementType(movedResult->shape, userResult->shape);
  userResult->shape.SetDimensions(input->shape);

  // Layers that read the user's result now read that of the memory operation.
  use.Set(input);
  userResult->ReplaceAllUsesWith(movedResult);
  memoryOp.SetInput(0, userResult);

  // In the list of layers, the memory operation moves behind the user. The user can't move, since
  // it may have operands that are computed between the two.
  LayerList& list = *user.GetOwner();
  list.MoveBefore(++PositionOf(&user), *memoryOp.GetOwner(), &memoryOp);
}

}  // namespace

bool SinkMemoryOpPass::IsMemoryOp(const Layer& layer) const {
  return layer.Is<ReshapeLayer, TransposeLayer>();
}

// Moves memory operations, which only change the shape or the order of elements, behind the
// element-wise layers that read them. At the end of a chain, memory operations meet and often
// cancel each other out.
bool SinkMemoryOpPass::Run(Graph& graph) {
  llvm::SmallVector<Layer*, 16> memoryOps;
  for (Layer& layer : graph) {
    if (IsMemoryOp(layer)) memoryOps.push_back(&layer);
  }

  // Begin with the last one, so that the others can follow it. Each moves as far as it can.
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
