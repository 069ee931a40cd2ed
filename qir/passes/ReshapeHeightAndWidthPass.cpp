#include <algorithm>

#include "qir/Rewrite.h"
#include "qir/passes/Passes.h"

namespace quiren::qir {
namespace {

// A "plane" is the height and width of an image. Returns a plane with the same area whose sides are
// normally more alike, such as 8 x 8 for 1 x 64. One side of the new plane is 8, 4, 2, 3, 5 or 7:
// the first of these numbers that is less than the area and divides it. Returns the same plane if
// it is large enough in both directions already, or if none of these numbers fits.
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

// Returns another height and width for the layer's input if it is flat or narrow: with as many
// pixels, but with sides that normally suit the accelerators better. Returns std::nullopt if the
// input should keep its height and width.
std::optional<NNSize> GetBetterPlane(const Layer& layer) {
  const Shape& input = layer.GetInput(0)->shape;
  const Shape& output = layer.GetOutput()->shape;
  if (input.IsDynamic() || output.IsDynamic()) return std::nullopt;

  // A rule of this pass: the input stays as it is if it or the result has only up to four channels.
  constexpr uint32_t kFewChannels = 4;
  if (input.Back() <= kFewChannels || output.Back() <= kFewChannels) return std::nullopt;

  const Dimensions dims = NormalizeTo4D(input);
  const NNSize plane{.width = dims[Dimensions::W], .height = dims[Dimensions::H]};
  const NNSize better = BalancePlane(plane);
  if (better == plane) return std::nullopt;
  return better;
}

// Returns true if a channel-wise layer reads the tensor.
bool IsReadPerChannel(const Tensor& tensor) {
  return std::any_of(tensor.uses.begin(), tensor.uses.end(),
                     [](const InputLink& use) { return use.user->Is<ChannelWiseBase>(); });
}

// Returns true for a Conv2DLayer with a 1 x 1 filter, a stride of 1 and no padding. Each pixel of
// its result depends only on the same pixel of the input, so it doesn't matter how pixels are
// arranged.
bool IsPointwise(const Layer& layer) {
  constexpr uint32_t kFilter = 1;
  const auto* conv = layer.As<Conv2DLayer>();
  if (!conv) return false;
  const Shape& filter = conv->GetInput(kFilter)->shape;
  return filter[Dimensions::H] == 1 && filter[Dimensions::W] == 1 && conv->stride == NNSize{1, 1} &&
         !conv->padding.IsNonZero();
}

// Inserts a reshape before the layer, which gives its input the height and width `plane`. The
// number of pixels stays the same.
void ReshapeInput(Context& context, Layer& layer, NNSize plane) {
  Tensor* input = layer.GetInput(0);
  const Shape reshaped = WithPlane(NormalizeTypeTo4D(input->shape), plane);
  GraphBuilder builder = GraphBuilder::Before(context, layer);
  layer.SetInput(0, builder.Create<ReshapeLayer>(reshaped, input)->GetOutput());
}

// Gives the layer's result the height and width `plane`. Inserts a reshape behind the layer, which
// restores the old height and width for the layers that read the result.
void ReshapeOutput(Context& context, Layer& layer, NNSize plane) {
  Tensor* result = layer.GetOutput();
  auto* reshape = GraphBuilder::After(context, layer).Create<ReshapeLayer>(result->shape, result);
  result->shape = WithPlane(result->shape, plane);
  result->ReplaceUsesExcept(reshape->GetOutput(), {reshape});
}

// Reshapes the image that a 1 x 1 convolution reads to the height and width `plane`, for example
// from 1 x 64 to 8 x 8. The layers behind the convolution still get a result with the old height
// and width.
void ReshapeConvolution(Context& context, Layer& layer, NNSize plane) {
  ReshapeInput(context, layer, plane);
  ReshapeOutput(context, layer, plane);
  // A dilation has no effect on a window of a single pixel.
  layer.As<Conv2DLayer>()->dilationRate = {1, 1};
}

// Returns true if the layer is a global pool whose input this pass may reshape. `isGlobal` returns
// true only for global pools, that is, those whose window is the whole image.
bool IsReshapablePool(const Layer& layer, const ReshapeHeightAndWidthPass::Query& isGlobal) {
  // Some pools are custom layers, which only their backend knows. These have no stride.
  const auto* pool = layer.As<Pool2DBase>();
  if (!pool && !layer.Is<BackendCustomLayer>()) return false;
  if (!isGlobal(layer)) return false;

  // Two rules of this pass: the stride must be 1, and no channel-wise layer may read the result.
  if (pool && pool->stride != NNSize{1, 1}) return false;
  return !IsReadPerChannel(*layer.GetOutput());
}

// Reshapes the image that a global pool reads to the height and width `plane`. The result stays as
// it is: a single pixel.
void ReshapeGlobalPool(Context& context, Layer& layer, NNSize plane) {
  ReshapeInput(context, layer, plane);

  // The window of a global pool is the whole image, so it gets the new height and width, too. A
  // custom pool has no parameter for its window.
  if (auto* pool = layer.As<Pool2DBase>()) pool->filterShape = plane;

  // `targetName` names the accelerator that a custom layer is made for. Only the ZUNA backends run
  // this pass.
  if (auto* custom = layer.As<BackendCustomLayer>()) custom->targetName = "zuna";
}

}  // namespace

// Reshapes images that are only a few pixels high or wide, for example from 1 x 64 to 8 x 8,
// because the ZUNA accelerators prefer images that are neither flat nor long. The pass does so for
// the inputs of 1 x 1 convolutions and global pools, which compute the same either way.
bool ReshapeHeightAndWidthPass::Run(Graph& graph) {
  Context& context = graph.GetContext();

  // `isGlobalPooling` is a function that the backend has given to this pass. It returns true only
  // for global pools. If the backend wants to keep a global pool as it is, the function returns
  // false for that pool.
  for (Layer& layer : graph) {
    if (IsPointwise(layer)) {
      const auto plane = GetBetterPlane(layer);
      if (plane) ReshapeConvolution(context, layer, *plane);
    } else if (IsReshapablePool(layer, isGlobalPooling)) {
      const auto plane = GetBetterPlane(layer);
      if (plane) ReshapeGlobalPool(context, layer, *plane);
    }
  }
  return true;
}

}  // namespace quiren::qir
