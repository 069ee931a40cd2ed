#include <algorithm>

#include "qir/GraphBuilder.h"
#include "qir/passes/Passes.h"

namespace quiren::qir {
namespace {

// A picture of the same area whose sides are closer to each other, or the same one.
NNSize Refactor(NNSize plane) {
  if (plane.height >= 4 && plane.width >= 8) return plane;
  const uint64_t area = uint64_t{plane.width} * plane.height;
  for (uint32_t side : {8, 4, 2, 3, 5, 7}) {
    if (area <= side || area % side != 0) continue;
    const auto other = static_cast<uint32_t>(area / side);
    return {.width = std::max(side, other), .height = std::min(side, other)};
  }
  return plane;
}

Shape WithPlane(Shape shape, NNSize plane) {
  shape[Dimensions::H] = plane.height;
  shape[Dimensions::W] = plane.width;
  return shape;
}

// The better plane for a layer's input; nothing when there is none, or the layer gains nothing.
std::optional<NNSize> GetBetterPlane(const Layer& layer) {
  constexpr uint32_t kFewChannels = 4;
  const Shape& input = layer.GetInput(0)->shape;
  const Shape& output = layer.GetOutput()->shape;
  if (input.IsDynamic() || output.IsDynamic() || input.Back() <= kFewChannels ||
      output.Back() <= kFewChannels) {
    return std::nullopt;
  }
  const Dimensions dims = NormalizeTo4D(input);
  const NNSize plane{.width = dims[Dimensions::W], .height = dims[Dimensions::H]};
  const NNSize better = Refactor(plane);
  return better == plane ? std::nullopt : std::optional(better);
}

bool IsReadPerChannel(const Tensor& tensor) {
  return std::any_of(tensor.uses.begin(), tensor.uses.end(),
                     [](const InputLink& use) { return use.user->Is<ChannelWiseBase>(); });
}

bool IsPointwise(const Layer& layer) {
  const auto* conv = layer.As<Conv2DLayer>();
  if (!conv) return false;
  const Shape& filter = conv->GetInput(1)->shape;
  return filter[Dimensions::H] == 1 && filter[Dimensions::W] == 1 && conv->stride == NNSize{1, 1} &&
         !conv->padding.IsNonZero();
}

void ReshapeInput(Context& context, Layer& layer, NNSize plane) {
  Tensor* input = layer.GetInput(0);
  const Shape picture = WithPlane(NormalizeTypeTo4D(input->shape), plane);
  GraphBuilder builder = GraphBuilder::Before(context, layer);
  layer.SetInput(0, builder.Create<ReshapeLayer>(picture, input)->GetOutput());
}

void ReshapeOutput(Context& context, Layer& layer, NNSize plane) {
  Tensor* result = layer.GetOutput();
  auto* reshape = GraphBuilder::After(context, layer).Create<ReshapeLayer>(result->shape, result);
  result->shape = WithPlane(result->shape, plane);
  result->ReplaceUsesExcept(reshape->GetOutput(), {reshape});
}

}  // namespace

bool ReshapeHeightAndWidthPass::Run(Graph& graph) {
  Context& context = graph.GetContext();
  for (Layer& layer : graph) {
    auto* pool = layer.As<Pool2DBase>();
    auto* custom = layer.As<BackendCustomLayer>();
    if (IsPointwise(layer)) {
      const auto plane = GetBetterPlane(layer);
      if (!plane) continue;
      ReshapeInput(context, layer, *plane);
      ReshapeOutput(context, layer, *plane);
      layer.As<Conv2DLayer>()->dilationRate = {1, 1};
    } else if ((pool && pool->stride == NNSize{1, 1}) || custom) {
      if (!isGlobalPooling(layer) || IsReadPerChannel(*layer.GetOutput())) continue;
      const auto plane = GetBetterPlane(layer);
      if (!plane) continue;
      ReshapeInput(context, layer, *plane);
      if (pool) pool->filterShape = *plane;
      if (custom) custom->targetName = "zuna";
    }
  }
  return true;
}

}  // namespace quiren::qir
