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

// The zeros that the layer puts around a picture; nothing when it does anything else.
std::optional<NNPadding> GetPicturePadding(const PadLayer& layer) {
  const Tensor* value = layer.GetInput(2);
  const auto amounts = GetConstantValues<int32_t>(layer.GetInput(1));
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

// False when there is no command for so much padding.
bool AddPadding(Conv2DBase& layer, const NNPadding& added, const LocalMemory& memory) {
  const NNPadding before = layer.padding;
  layer.padding = {before.top + added.top, before.right + added.right, before.bottom + added.bottom,
                   before.left + added.left};
  CommandRecord record;
  if (PlanCommand(layer, memory, record).empty()) return true;
  layer.padding = before;
  return false;
}

void MergePads(Graph& graph, const LocalMemory& memory) {
  for (auto position = graph.begin(); position != graph.end();) {
    Layer& layer = *position++;
    const auto* pad = layer.As<PadLayer>();
    const auto padding = pad ? GetPicturePadding(*pad) : std::nullopt;
    if (!padding) continue;
    for (InputLink& use : pad->GetOutput()->uses) {
      Layer& user = *use.user;
      // Transposed convolutions crop by their padding, and pools leave it out.
      if (&use == &user.GetInputs()[0] &&
          user.Is<Conv2DLayer, DepthwiseConv2DLayer, GroupConv2DLayer>() &&
          AddPadding(*user.As<Conv2DBase>(), *padding, memory)) {
        use.Set(pad->GetInput(0));
      }
    }
    if (pad->GetOutput()->uses.empty()) graph.Erase(&layer);
  }
}

// The layer that alone reads the result.
const Layer* GetOnlyUser(const Layer& layer) {
  const Tensor& result = *layer.GetOutput();
  return result.HasSingleUse() ? (*result.uses.begin()).user : nullptr;
}

bool KeepsType(const Layer& layer) { return HasSameType(*layer.GetInput(0), *layer.GetOutput()); }

// How many layers from this one on, each read by the next alone, one command computes.
uint32_t CountFused(const Layer& first) {
  const auto isReshape = [](const Layer* layer) {
    return layer && layer->Is<ReshapeLayer>() && KeepsType(*layer);
  };
  if (first.GetNumOutputs() != 1) return 1;
  const Layer* next = GetOnlyUser(first);
  if (!next) return 1;
  if (first.Is<SoftMaxLayer>()) return isReshape(next) ? 2 : 1;
  if (isReshape(&first) && next->Is<SoftMaxLayer>()) return isReshape(GetOnlyUser(*next)) ? 3 : 2;
  const bool isFollowed = next->Is<ReLULayer, ReLU1Layer, ReLU6Layer>() && KeepsType(*next);
  const bool hasActivation =
      first.Is<Conv2DLayer, DepthwiseConv2DLayer, GroupConv2DLayer, TransposeConv2DLayer,
               FullyConnectedLayer, ElementWiseAddLayer, ElementWiseMulLayer, AvgPool2DLayer,
               MaxPool2DLayer>();
  return isFollowed && hasActivation ? 2 : 1;
}

}  // namespace

bool OperationFusionPass::Run(Graph& graph) {
  MergePads(graph, memory);
  for (auto position = graph.begin(); position != graph.end();) {
    Layer& layer = *position;
    const uint32_t count = CountFused(layer);
    ++position;
    if (count == 1) continue;
    auto* composite = graph.InsertBefore(PositionOf(&layer),
                                         graph.GetContext().CreateLayer<CompositeLayer>({}, {}));
    SpliceLayers(*composite, layer, count);
    SetBackPointers(*composite);
    position = ++PositionOf(composite);
  }
  return true;
}

}  // namespace quiren::vpu
