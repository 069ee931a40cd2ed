#include "qir/GraphBuilder.h"
#include "qir/passes/Passes.h"

namespace quiren::qir {
namespace {

// Returns true if accelerators may support a layer with `oldRank` axes, but not with `newRank`.
bool GetsTooManyAxes(uint32_t oldRank, uint32_t newRank) {
  constexpr uint32_t kMaxAcceleratorRank = 4;
  return oldRank <= kMaxAcceleratorRank && newRank > kMaxAcceleratorRank;
}

// Returns true if `operand` has a single element and at most `maxRank` axes. A scalar can have
// several axes, such as <1 x 1 x 1>.
bool IsScalar(const Tensor& operand, uint32_t maxRank) {
  return HasSingleElement(operand.shape) && operand.shape.GetRank() <= maxRank;
}

// Returns true if a layer with one operand is known to compute each element of its result only from
// the operand's element at the same position.
bool IsUnaryElementWise(const Layer& layer) {
  if (layer.Is<RequantizeLayer, QuantizeLayer, DequantizeLayer>()) {
    // If channels have scales of their own, it matters to which channel an element belongs.
    return !layer.GetInput(0)->shape.IsPerChannelQuantized() &&
           !layer.GetOutput()->shape.IsPerChannelQuantized();
  }
  // A soft-max computes each element from all those along an axis.
  if (layer.Is<SoftMaxLayer, LogSoftMaxLayer>()) return false;
  return layer.Is<ActivationBase, UnaryMathBase, CastLayer>();
}

// Returns true if the layer is known to compute each element of its result only from the element of
// `input` at the same position, and from scalars. Then it doesn't matter in which shape and order
// the layer gets the elements.
//
// `newRank` is the number of axes that the layer's input will have when a memory operation, such as
// a reshape, has moved from before the layer to behind it. Returns false if a scalar has more axes
// than that, since the layer's result would then get more axes, too. For example, if `newRank` is
// 2, a scalar with the extents <1 x 1 x 1> would give the result three axes.
bool WorksOnSingleElements(const Layer& layer, const Tensor& input, uint32_t newRank) {
  // If the layer has two operands, such as an addition, one is `input`, and the other one must be a
  // scalar.
  if (const auto* binary = layer.As<ElementWiseBase>()) {
    const Tensor* first = binary->GetFirstInput();
    const Tensor* other = first == &input ? binary->GetSecondInput() : first;
    const bool keepsShape = layer.GetOutput()->shape.dims() == input.shape.dims();
    return keepsShape && IsScalar(*other, /*maxRank=*/newRank);
  }

  // Each ElementWiseBase was handled above. All other layers must read `input` as operand 0.
  if (layer.GetInput(0) != &input) return false;

  // A ChannelWiseMulAddLayer has both factors and summands. The pass supports only layers with one
  // such operand.
  if (layer.Is<ChannelWiseMulAddLayer>()) return false;

  // Operand 1 of a PReluLayer or ChannelWiseBase can have a value for each channel. The pass
  // supports such a layer only if operand 1 has a single value, which is used for all channels.
  if (layer.Is<PReluLayer, ChannelWiseBase>()) {
    return IsScalar(*layer.GetInput(1), /*maxRank=*/newRank);
  }

  return IsUnaryElementWise(layer);
}

// `user` is a layer that reads the result of a memory operation. When the two layers change places,
// their results need other shapes and types, which this function sets. For example, a reshape from
// 2 x 3 to 6 stands before a cast to Float32. When the cast comes first, its result is 2 x 3, and
// the reshape's result is Float32.
void AdaptResultsToNewOrder(const Layer& memoryOp, const Layer& user) {
  Shape& userResult = user.GetOutput()->shape;
  Shape& memoryOpResult = memoryOp.GetOutput()->shape;
  memoryOpResult.type = userResult.type;
  memoryOpResult.quant = userResult.quant;
  userResult.SetDimensions(memoryOp.GetInput(0)->shape);
}

// Returns true if `isSupported` lets a memory operation and the layer `user`, which reads its
// result, change places.
bool IsNewOrderSupported(const SupportQuery& isSupported, const Layer& memoryOp,
                         const Layer& user) {
  if (!isSupported) return true;

  // Build copies of the layers in the new order. A context frees its memory only as a whole, so the
  // copies get a context of their own, which ends with this function.
  Context scratch;
  Graph candidate(scratch.GetModule());
  GraphBuilder builder(candidate);
  Layer* newUser = builder.Insert(scratch.Clone(user));
  Layer* newMemoryOp = builder.Insert(scratch.Clone(memoryOp));
  AdaptResultsToNewOrder(*newMemoryOp, *newUser);

  // Connect the copies in the new order: `newUser` reads the input of the memory operation, and
  // `newMemoryOp` reads the result of `newUser`.
  for (InputLink& operand : newUser->GetInputs()) {
    if (operand.Get() == memoryOp.GetOutput()) operand.Set(memoryOp.GetInput(0));
  }
  newMemoryOp->SetInput(0, newUser->GetOutput());
  return isSupported({&memoryOp, &user}, candidate);
}

// Returns true if a memory operation can change places with the layer `user`, the only one that
// reads its result.
bool CanSwap(const SupportQuery& isSupported, const Layer& memoryOp, const Layer& user) {
  const Tensor& result = *memoryOp.GetOutput();
  const uint32_t newRank = memoryOp.GetInput(0)->shape.GetRank();  // of what `user` will read
  if (GetsTooManyAxes(result.shape.GetRank(), newRank)) return false;

  // A memory operation, such as a reshape, never changes places with an EluLayer.
  if (user.Is<EluLayer>()) return false;

  return WorksOnSingleElements(user, result, newRank) &&
         IsNewOrderSupported(isSupported, memoryOp, user);
}

// Lets a memory operation and the layer `user`, which reads its result, change places: instead of
//   input -> memoryOp -> user     the graph then has
//   input -> user -> memoryOp
// No other layer may read the result of the memory operation.
void Swap(Layer& memoryOp, Layer& user) {
  AdaptResultsToNewOrder(memoryOp, user);

  // Connect the layers in the new order. Those that read the result of `user` now read that of the
  // memory operation.
  memoryOp.GetOutput()->ReplaceAllUsesWith(memoryOp.GetInput(0));
  user.GetOutput()->ReplaceAllUsesWith(memoryOp.GetOutput());
  memoryOp.SetInput(0, user.GetOutput());

  // `memoryOp` now reads the result of `user`, so move it behind `user` in the list of layers.
  // Don't move `user` forward instead: layers between the two may compute its other operands.
  LayerList& list = *user.GetOwner();
  list.MoveBefore(++PositionOf(&user), *memoryOp.GetOwner(), &memoryOp);
}

}  // namespace

bool SinkMemoryOpPass::IsMemoryOp(const Layer& layer) const {
  return layer.Is<ReshapeLayer, TransposeLayer>();
}

// Moves memory operations, which only change the shape or the order of elements, behind the
// element-wise layers that read them, where that is possible. At the end of a chain, memory
// operations meet and often cancel each other out.
bool SinkMemoryOpPass::Run(Graph& graph) {
  llvm::SmallVector<Layer*, 16> memoryOps;
  for (Layer& layer : graph) {
    if (IsMemoryOp(layer)) memoryOps.push_back(&layer);
  }

  // Move each memory operation behind as many layers as possible. Begin with the last memory
  // operation in the graph, because no memory operation can move behind another one. For example,
  // reshape -> transpose -> cast first becomes reshape -> cast -> transpose. Then the reshape can
  // move behind the cast, too.
  while (!memoryOps.empty()) {
    Layer& memoryOp = *memoryOps.back();
    const Tensor& result = *memoryOp.GetOutput();
    Layer* user = result.HasSingleUse() ? result.uses.begin()->user : nullptr;
    if (user && CanSwap(isSupported, memoryOp, *user)) {
      Swap(memoryOp, *user);
    } else {
      memoryOps.pop_back();
    }
  }
  return true;
}

}  // namespace quiren::qir
