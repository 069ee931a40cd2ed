#include "proprietary/backends/vpu/engines/Engine.h"
#include "proprietary/backends/vpu/passes/Passes.h"
#include "qir/LayerQueries.h"
#include "qir/Rewrite.h"

namespace quiren::vpu {

using namespace qir;

namespace {

bool HasSameType(const Tensor& a, const Tensor& b) {
  return a.shape.type == b.shape.type && HasSameQuantization(a.shape, b.shape);
}

// Returns how many rows and columns of zeros the layer adds around the images. Returns std::nullopt
// if a convolution can't do the same by its padding, for example because the layer adds other
// values, pads the channels or converts the data.
std::optional<NNPadding> GetImagePadding(const PadLayer& layer) {
  enum Operand { kAmounts = 1, kValue = 2 };
  const Tensor* value = layer.GetInput(kValue);

  // How many elements the layer adds along each axis, before and behind those of its input.
  enum Amount {
    kBeforeBatch,
    kBehindBatch,
    kTop,
    kBottom,
    kLeft,
    kRight,
    kBeforeChannels,
    kBehindChannels,
    kAmountCount
  };
  const auto amounts = GetConstantValues<int32_t>(layer.GetInput(kAmounts));
  if (amounts.size() != kAmountCount) return std::nullopt;

  const bool addsZeros =
      !value || value->IsInvalid() || (AsConstant(value) && HasOnlyValue(*AsConstant(value), 0));
  const bool removesElements = llvm::any_of(amounts, [](int32_t amount) { return amount < 0; });
  const bool padsBatch = amounts[kBeforeBatch] != 0 || amounts[kBehindBatch] != 0;
  const bool padsChannels = amounts[kBeforeChannels] != 0 || amounts[kBehindChannels] != 0;
  const bool convertsData = !HasSameType(*layer.GetInput(0), *layer.GetOutput());
  if (!addsZeros || removesElements || padsBatch || padsChannels || convertsData) {
    return std::nullopt;
  }
  const auto get = [&](Amount i) { return static_cast<uint32_t>(amounts[i]); };
  return NNPadding{
      .top = get(kTop), .right = get(kRight), .bottom = get(kBottom), .left = get(kLeft)};
}

// Increases the padding of a convolution by `added`. Returns false, and leaves the layer as it was,
// if the DSP can't compute a convolution with so much padding.
bool TryAddPadding(Conv2DBase& layer, const NNPadding& added, const LocalMemory& memory) {
  const NNPadding before = layer.padding;
  layer.padding = {before.top + added.top, before.right + added.right, before.bottom + added.bottom,
                   before.left + added.left};
  CommandRecord record;
  if (PlanCommand(layer, memory, record).empty()) return true;
  layer.padding = before;
  return false;
}

// Lets convolutions pad their input themselves where they can, and removes the PadLayers that
// nothing reads any more. `memory` is the DSP's memory, for which TryAddPadding() plans commands.
void MergePads(Graph& graph, const LocalMemory& memory) {
  for (auto position = graph.begin(); position != graph.end();) {
    Layer& layer = *position++;
    const auto* pad = layer.As<PadLayer>();
    const auto padding = pad ? GetImagePadding(*pad) : std::nullopt;
    if (!padding) continue;

    for (InputLink& use : pad->GetOutput()->uses) {
      Layer& user = *use.user;
      // Only the three kinds of convolutions below can add the zeros of a PadLayer themselves. A
      // transposed convolution crops its result by its padding, and a pool ignores its padding
      // instead of reading zeros.
      const bool isImage = &use == &user.GetInputs()[0];
      if (!isImage || !user.Is<Conv2DLayer, DepthwiseConv2DLayer, GroupConv2DLayer>()) continue;

      // If the convolution can pad the image itself, let it read the PadLayer's operand. Set() then
      // takes `use` out of the list that the loop goes over. The iterators of this list allow that.
      const bool padsItself = TryAddPadding(*user.As<Conv2DBase>(), *padding, memory);
      if (padsItself) use.Set(pad->GetInput(0));
    }
    if (pad->GetOutput()->uses.empty()) graph.Erase(&layer);
  }
}

// Returns the layer that reads the result, or nullptr if there isn't exactly one use.
const Layer* GetOnlyUser(const Layer& layer) {
  const Tensor& result = *layer.GetOutput();
  return result.HasSingleUse() ? (*result.uses.begin()).user : nullptr;
}

bool KeepsType(const Layer& layer) { return HasSameType(*layer.GetInput(0), *layer.GetOutput()); }

// Returns how many layers a single command of the DSP can compute together: `first`, and perhaps
// one or two that follow it. This is possible only if no other layer reads the results between
// them.
uint32_t CountFusedLayers(const Layer& first) {
  const auto isReshape = [](const Layer* layer) {
    return layer && layer->Is<ReshapeLayer>() && KeepsType(*layer);
  };
  if (first.GetNumOutputs() != 1) return 1;
  const Layer* next = GetOnlyUser(first);
  if (!next) return 1;

  // A softmax is fused with a reshape before it, a reshape behind it, or both.
  if (first.Is<SoftMaxLayer>()) return isReshape(next) ? 2 : 1;
  if (isReshape(&first) && next->Is<SoftMaxLayer>()) return isReshape(GetOnlyUser(*next)) ? 3 : 2;

  // A command for a layer such as a convolution can also compute the ReLU, ReLU1 or ReLU6 behind
  // that layer.
  const bool isActivationNext = next->Is<ReLULayer, ReLU1Layer, ReLU6Layer>() && KeepsType(*next);
  const bool canActivate = first.Is<Conv2DLayer, DepthwiseConv2DLayer, GroupConv2DLayer,
                                    TransposeConv2DLayer, FullyConnectedLayer, ElementWiseAddLayer,
                                    ElementWiseMulLayer, AvgPool2DLayer, MaxPool2DLayer>();
  return isActivationNext && canActivate ? 2 : 1;
}

// Moves `first` and the layers that follow it, `count` in all, into a new CompositeLayer, which
// takes their place in the graph. Returns the composite.
CompositeLayer& MoveIntoComposite(Graph& graph, Layer& first, uint32_t count) {
  auto* composite = graph.InsertBefore(PositionOf(&first),
                                       graph.GetContext().CreateLayer<CompositeLayer>({}, {}));
  SpliceLayers(*composite, first, count);
  SetBackPointers(*composite);  // tensors now name the composite as their producer and user
  return *composite;
}

}  // namespace

// Turns PadLayers into the padding of convolutions where it can. Then looks for layers that a
// single command of the DSP can compute together, and puts them into a CompositeLayer.
bool OperationFusionPass::Run(Graph& graph) {
  MergePads(graph, memory);
  for (auto position = graph.begin(); position != graph.end(); ++position) {
    const uint32_t count = CountFusedLayers(*position);
    if (count == 1) continue;
    CompositeLayer& composite = MoveIntoComposite(graph, *position, count);
    position = PositionOf(&composite);  // go on behind it
  }
  return true;
}

}  // namespace quiren::vpu
