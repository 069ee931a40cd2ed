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

// Returns how many zeros the layer adds at each edge of the images. Returns std::nullopt if it adds
// other values, pads the batch or the channels, crops, or converts the data.
std::optional<NNPadding> GetImagePadding(const PadLayer& layer) {
  enum Operand { kAmounts = 1, kValue = 2 };
  const Tensor* value = layer.GetInput(kValue);
  // Two numbers for each axis: what comes before and behind the batch, rows, columns and channels.
  const auto amounts = GetConstantValues<int32_t>(layer.GetInput(kAmounts));
  const bool addsZeros =
      !value || value->IsInvalid() || (AsConstant(value) && HasOnlyValue(*AsConstant(value), 0));
  if (!addsZeros || amounts.size() != 8 || !HasSameType(*layer.GetInput(0), *layer.GetOutput()) ||
      llvm::any_of(amounts, [](int32_t amount) { return amount < 0; }) || amounts[0] ||
      amounts[1] || amounts[6] || amounts[7]) {
    return std::nullopt;
  }
  const auto at = [&](size_t i) { return static_cast<uint32_t>(amounts[i]); };
  return NNPadding{.top = at(2), .right = at(5), .bottom = at(3), .left = at(4)};
}

// Adds to the padding of a convolution. Returns false, and leaves the layer as it was, if there is
// no command for so much padding.
bool AddPadding(Conv2DBase& layer, const NNPadding& added, const LocalMemory& memory) {
  const NNPadding before = layer.padding;
  layer.padding = {before.top + added.top, before.right + added.right, before.bottom + added.bottom,
                   before.left + added.left};
  CommandRecord record;
  if (PlanCommand(layer, memory, record).empty()) return true;
  layer.padding = before;
  return false;
}

// Lets convolutions pad their input themselves, in place of a PadLayer in front of them.
void MergePads(Graph& graph, const LocalMemory& memory) {
  for (auto position = graph.begin(); position != graph.end();) {
    Layer& layer = *position++;
    const auto* pad = layer.As<PadLayer>();
    const auto padding = pad ? GetImagePadding(*pad) : std::nullopt;
    if (!padding) continue;

    for (InputLink& use : pad->GetOutput()->uses) {
      Layer& user = *use.user;
      const bool isImage = &use == &user.GetInputs()[0];
      // Padding means something else for other layers. A transposed convolution crops its result by
      // it. A pool ignores it, but counts the zeros of a PadLayer.
      if (isImage && user.Is<Conv2DLayer, DepthwiseConv2DLayer, GroupConv2DLayer>() &&
          AddPadding(*user.As<Conv2DBase>(), *padding, memory)) {
        use.Set(pad->GetInput(0));
      }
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

// Returns how many layers a single command can compute: `first`, and perhaps one or two that follow
// it. Only the next layer may read the result of a layer before it.
uint32_t CountFusedLayers(const Layer& first) {
  const auto isReshape = [](const Layer* layer) {
    return layer && layer->Is<ReshapeLayer>() && KeepsType(*layer);
  };
  if (first.GetNumOutputs() != 1) return 1;
  const Layer* next = GetOnlyUser(first);
  if (!next) return 1;

  // A softmax with a reshape before it, behind it, or both.
  if (first.Is<SoftMaxLayer>()) return isReshape(next) ? 2 : 1;
  if (isReshape(&first) && next->Is<SoftMaxLayer>()) return isReshape(GetOnlyUser(*next)) ? 3 : 2;

  // A layer and its activation.
  const bool isActivationNext = next->Is<ReLULayer, ReLU1Layer, ReLU6Layer>() && KeepsType(*next);
  const bool canActivate = first.Is<Conv2DLayer, DepthwiseConv2DLayer, GroupConv2DLayer,
                                    TransposeConv2DLayer, FullyConnectedLayer, ElementWiseAddLayer,
                                    ElementWiseMulLayer, AvgPool2DLayer, MaxPool2DLayer>();
  return isActivationNext && canActivate ? 2 : 1;
}

}  // namespace

bool OperationFusionPass::Run(Graph& graph) {
  MergePads(graph, memory);
  for (auto position = graph.begin(); position != graph.end();) {
    Layer& layer = *position;
    const uint32_t count = CountFusedLayers(layer);
    ++position;
    if (count == 1) continue;

    // Move the layers into a composite, and go on behind it.
    auto* composite = graph.InsertBefore(PositionOf(&layer),
                                         graph.GetContext().CreateLayer<CompositeLayer>({}, {}));
    SpliceLayers(*composite, layer, count);
    SetBackPointers(*composite);
    position = ++PositionOf(composite);
  }
  return true;
}

}  // namespace quiren::vpu
