#include <algorithm>

#include "qir/GraphBuilder.h"
#include "qir/passes/Passes.h"

namespace quiren::qir {
namespace {

// A "plane" is the height and width of a picture. Returns a plane of the same area, one side of
// which is the first suitable factor in the list below: 8 x 8 for 1 x 64. Returns the same plane if
// it is large enough in both directions already, or if its area has no such factor.
//
// The new plane is better for long, flat pictures, but not for all others: 6 x 7 becomes 2 x 21.
NNSize BalancePlane(NNSize plane) {
  constexpr uint32_t kSufficientHeight = 4, kSufficientWidth = 8;
  if (plane.height >= kSufficientHeight && plane.width >= kSufficientWidth) return plane;
  const uint64_t area = uint64_t{plane.width} * plane.height;
  for (uint32_t side : {8, 4, 2, 3, 5, 7}) {  // the best first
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

// Returns a better plane for the layer's input. Returns std::nullopt if there is none, or if the
// layer wouldn't gain from it, as with few channels.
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
  const NNSize better = BalancePlane(plane);
  return better == plane ? std::nullopt : std::optional(better);
}

// Whether a channel-wise layer reads the tensor.
bool IsReadPerChannel(const Tensor& tensor) {
  return std::any_of(tensor.uses.begin(), tensor.uses.end(),
                     [](const InputLink& use) { return use.user->Is<ChannelWiseBase>(); });
}

// Whether each pixel of the result depends only on the same pixel of the input: a 1 x 1
// convolution.
bool IsPointwise(const Layer& layer) {
  constexpr uint32_t kFilter = 1;
  const auto* conv = layer.As<Conv2DLayer>();
  if (!conv) return false;
  const Shape& filter = conv->GetInput(kFilter)->shape;
  return filter[Dimensions::H] == 1 && filter[Dimensions::W] == 1 && conv->stride == NNSize{1, 1} &&
         !conv->padding.IsNonZero();
}

// Lets the layer read its input with another plane.
void ReshapeInput(Context& context, Layer& layer, NNSize plane) {
  Tensor* input = layer.GetInput(0);
  const Shape picture = WithPlane(NormalizeTypeTo4D(input->shape), plane);
  GraphBuilder builder = GraphBuilder::Before(context, layer);
  layer.SetInput(0, builder.Create<ReshapeLayer>(picture, input)->GetOutput());
}

// Gives the layer's result another plane, and reshapes it back for its readers.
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
      // The result is a single pixel in any case.
      ReshapeInput(context, layer, *plane);
      if (pool) pool->filterShape = *plane;
      if (custom) custom->targetName = "zuna";
    }
  }
  return true;
}

}  // namespace quiren::qir
