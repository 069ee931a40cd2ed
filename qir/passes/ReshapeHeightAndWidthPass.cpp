#include <algorithm>

#include "qir/GraphBuilder.h"
#include "qir/passes/Passes.h"

namespace quiren::qir {
namespace {

// A "plane" is the height and width of an image. Returns a plane with the same area whose sides are
// more alike, such as 8 x 8 for 1 x 64. One of them is the first number in the list below by which
// the area can be divided. Returns the same plane if it is large enough in both directions already,
// or if there is no such number.
//
// The new plane is better for long, flat images, but not for all others: 6 x 7 becomes 2 x 21.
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

// Returns another height and width for the layer's input if it is flat or narrow: with as many
// pixels, but with sides that suit the accelerators better. Returns std::nullopt if there are none,
// if an extent is dynamic, or if the layer has only few channels.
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

// Returns true if a channel-wise layer reads the tensor.
bool IsReadPerChannel(const Tensor& tensor) {
  return std::any_of(tensor.uses.begin(), tensor.uses.end(),
                     [](const InputLink& use) { return use.user->Is<ChannelWiseBase>(); });
}

// Returns true for a 1 x 1 convolution with a stride of 1 and without padding. Each pixel of its
// result depends only on the same pixel of the input, so it doesn't matter how pixels are arranged.
bool IsPointwise(const Layer& layer) {
  constexpr uint32_t kFilter = 1;
  const auto* conv = layer.As<Conv2DLayer>();
  if (!conv) return false;
  const Shape& filter = conv->GetInput(kFilter)->shape;
  return filter[Dimensions::H] == 1 && filter[Dimensions::W] == 1 && conv->stride == NNSize{1, 1} &&
         !conv->padding.IsNonZero();
}

// Lets the layer read its input with another height and width.
void ReshapeInput(Context& context, Layer& layer, NNSize plane) {
  Tensor* input = layer.GetInput(0);
  const Shape reshaped = WithPlane(NormalizeTypeTo4D(input->shape), plane);
  GraphBuilder builder = GraphBuilder::Before(context, layer);
  layer.SetInput(0, builder.Create<ReshapeLayer>(reshaped, input)->GetOutput());
}

// Gives the layer's result another height and width, and reshapes it back for the layers that read
// it.
void ReshapeOutput(Context& context, Layer& layer, NNSize plane) {
  Tensor* result = layer.GetOutput();
  auto* reshape = GraphBuilder::After(context, layer).Create<ReshapeLayer>(result->shape, result);
  result->shape = WithPlane(result->shape, plane);
  result->ReplaceUsesExcept(reshape->GetOutput(), {reshape});
}

}  // namespace

// Gives 1 x 1 convolutions and global pools inputs whose height and width are more alike, because
// the ZUNA accelerators prefer images that are neither flat nor long. These layers compute the same
// either way.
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
      // A dilation has no effect on a window of a single pixel.
      layer.As<Conv2DLayer>()->dilationRate = {1, 1};
    } else if ((pool && pool->stride == NNSize{1, 1}) || custom) {
      // A custom layer can be a global pool, too: `isGlobalPooling` recognises both.
      if (!isGlobalPooling(layer) || IsReadPerChannel(*layer.GetOutput())) continue;
      const auto plane = GetBetterPlane(layer);
      if (!plane) continue;
      // The result is a single pixel in any case, so only the input and the window change. A custom
      // pool has no parameter for its window, which is always the whole image.
      ReshapeInput(context, layer, *plane);
      if (pool) pool->filterShape = *plane;
      // `targetName` names the accelerator that a custom layer is made for. Only the ZUNA backends
      // run this pass.
      if (custom) custom->targetName = "zuna";
    }
  }
  return true;
}

}  // namespace quiren::qir
