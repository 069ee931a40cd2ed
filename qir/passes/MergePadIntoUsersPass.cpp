#include <algorithm>

#include "qir/Graph.h"
#include "qir/passes/Passes.h"

namespace quiren::qir {
namespace {

constexpr uint32_t kPaddings = 1, kPaddingValue = 2;  // operands of a PadLayer
constexpr uint32_t kFilter = 1;                       // operand of a convolution

// The padding that a PadLayer adds to an image along its height or its width.
struct AxisPadding {
  uint32_t before, after;
  uint32_t imageExtent;  // without padding
};

struct SpatialPadding {
  AxisPadding height, width;
};

// Returns the padding that the layer adds to the height and width of images. Returns std::nullopt
// if a convolution or pool couldn't add it itself, for example because the layer has a padding
// value of its own, or also pads the batch or the channels.
std::optional<SpatialPadding> GetSpatialPadding(const PadLayer& layer) {
  const Shape &image = layer.GetInput(0)->shape, &result = layer.GetOutput()->shape;
  const Tensor* value = layer.GetInput(kPaddingValue);
  const bool padsWithZeros = !value || value->IsInvalid();
  if (!padsWithZeros || !HasSameQuantization(image, result)) return std::nullopt;

  // Each of the four axes has two values: the padding before it and the padding behind it.
  const auto paddings = GetConstantValues<int32_t>(layer.GetInput(kPaddings));
  if (result.GetRank() != 4 || paddings.size() != 8) return std::nullopt;
  const auto before = [&](uint32_t axis) { return static_cast<uint32_t>(paddings[2 * axis]); };
  const auto after = [&](uint32_t axis) { return static_cast<uint32_t>(paddings[2 * axis + 1]); };
  using enum Dimensions::Index;
  if (before(N) || after(N) || before(C) || after(C)) return std::nullopt;
  return SpatialPadding{.height = {.before = before(H), .after = after(H), .imageExtent = image[H]},
                        .width = {.before = before(W), .after = after(W), .imageExtent = image[W]}};
}

// A convolution or pool reads an image to which a PadLayer has added padding. Returns how many
// pixels its last window reaches beyond the end of the unpadded image, along one axis. There are
// `numWindows` windows, one for each pixel of the result. If an extent is dynamic, returns
// `axis.after`, the number of pixels that the PadLayer adds behind the image.
uint32_t GetReachBeyondEnd(const AxisPadding& axis, uint32_t numWindows, int64_t stride,
                           int64_t window) {
  if (axis.imageExtent == kDynamic || numWindows == kDynamic) return axis.after;
  const int64_t endOfImage = int64_t{axis.before} + axis.imageExtent;
  const int64_t endOfLastWindow = (int64_t{numWindows} - 1) * stride + window;
  return std::max<int64_t>(0, endOfLastWindow - endOfImage);
}

bool IsNeverNegative(const Tensor& tensor) {
  const Layer* producer = tensor.GetProducer();
  return (producer && producer->Is<ReLULayer, ReLU6Layer>()) ||
         (IsUnsignedInteger(tensor.shape.type) && tensor.shape.GetZeroPoint() == 0);
}

// Returns true if accelerators can add the padding themselves. They can add up to 15 pixels on each
// side, and each window must contain some of the image.
bool IsSupportedPadding(const NNPadding& padding, const NNSize& window) {
  constexpr uint32_t kMaxPadding = 15;
  const uint32_t rows = std::max(padding.top, padding.bottom);
  const uint32_t columns = std::max(padding.left, padding.right);
  return rows < window.height && columns < window.width && std::max(rows, columns) <= kMaxPadding;
}

NNPadding& GetOwnPadding(Layer& layer) {
  auto* pool = layer.As<MaxPool2DLayer>();
  return pool ? pool->padding : layer.As<Conv2DBase>()->padding;
}

// The part of an image from which a layer computes one pixel of its result, and the distance from
// there to the part for the next pixel.
struct Window {
  NNSize size, stride;
};

// Returns the window of a 2-D max pool, or of a 2-D convolution that isn't transposed. Returns
// std::nullopt for all other layers, and if the extents of a filter are dynamic.
std::optional<Window> GetWindow(const Layer& layer) {
  if (const auto* pool = layer.As<MaxPool2DLayer>()) {
    return Window{.size = pool->filterShape, .stride = pool->stride};
  }

  // Besides max pools, this pass lets only these convolutions add the padding of a PadLayer. An
  // average pool, for example, would then compute something else: it counts the zeros of a PadLayer
  // as elements, but not its own padding.
  if (!layer.Is<Conv2DLayer, DepthwiseConv2DLayer, GroupConv2DLayer>()) return std::nullopt;

  const Shape& filter = layer.GetInput(kFilter)->shape;
  if (filter.IsDynamic()) return std::nullopt;

  // The elements of a filter with a dilation lie apart, so its window is larger.
  const auto& convolution = *layer.As<Conv2DBase>();
  const NNSize dilation = convolution.dilationRate;
  const NNSize size{.width = dilation.width * (filter[Dimensions::W] - 1) + 1,
                    .height = dilation.height * (filter[Dimensions::H] - 1) + 1};
  return Window{.size = size, .stride = convolution.stride};
}

// Returns the padding that a convolution or pool must add itself if it reads an image directly,
// without the PadLayer in between. Its result keeps the shape `result`. The returned padding can be
// smaller than `padding`, which the PadLayer adds. With a stride of 2, for example, the last window
// may end before the last row of `padding`.
NNPadding GetPaddingForWindow(const SpatialPadding& padding, const Shape& result,
                              const Window& window) {
  const auto& [height, width] = padding;
  const auto& [size, stride] = window;
  return {.top = height.before,
          .right = GetReachBeyondEnd(width, result[Dimensions::W], stride.width, size.width),
          .bottom = GetReachBeyondEnd(height, result[Dimensions::H], stride.height, size.height),
          .left = width.before};
}

// `layer` reads `image`, to which a PadLayer has added `padding`. Returns the padding that the
// layer must add itself to compute the same without the PadLayer. Returns std::nullopt if it can't.
std::optional<NNPadding> GetEquivalentPadding(Layer& layer, const Tensor& image,
                                              const SpatialPadding& padding) {
  const auto window = GetWindow(layer);
  if (!window) return std::nullopt;

  // If a window has only negative numbers and zeros of a PadLayer, a max pool returns 0. Without
  // the PadLayer, it would return a negative number, since it ignores padding that it adds itself.
  // So the image must have no negative numbers.
  if (layer.Is<MaxPool2DLayer>() && !IsNeverNegative(image)) return std::nullopt;

  // A layer that already adds padding itself stays as it is: the two paddings aren't combined.
  if (GetOwnPadding(layer).IsNonZero()) return std::nullopt;

  const NNPadding needed = GetPaddingForWindow(padding, layer.GetOutput()->shape, *window);
  if (!IsSupportedPadding(needed, window->size)) return std::nullopt;
  return needed;
}

// Lets the layer read `image` and add the padding itself.
void ReadWithPadding(Layer& layer, Tensor* image, const NNPadding& padding) {
  layer.SetInput(0, image);
  GetOwnPadding(layer) = padding;
}

// Lets `user`, which reads the result of `pad`, read the image of `pad` instead and add the padding
// itself. Changes nothing if the layer can't do that, or if `isSupported` refuses it.
void MergePadIntoUser(Graph& graph, const PadLayer& pad, const SpatialPadding& padding, Layer& user,
                      const SupportQuery& isSupported) {
  Tensor* image = pad.GetInput(0);
  const auto ownPadding = GetEquivalentPadding(user, *image, padding);
  if (!ownPadding) return;

  // Make a copy of `user` that adds the padding itself, and ask whether targets support this copy.
  if (isSupported) {
    Graph candidate(graph.module);
    Layer* copy = candidate.PushBack(graph.GetContext().Clone(user));
    ReadWithPadding(*copy, image, *ownPadding);
    if (!isSupported({&pad, &user}, candidate)) return;
  }
  ReadWithPadding(user, image, *ownPadding);
}

// Returns true if the layer reads the tensor as its image, which is operand 0, and not as a filter,
// for example.
bool IsReadAsImage(const InputLink& use) { return &use == &use.user->GetInputs()[0]; }

}  // namespace

// Lets convolutions and max pools behind a PadLayer read its operand and add the padding
// themselves, where that is possible. `isSupported`, a member of this pass, can refuse it for a
// layer. The PadLayer is erased if no other layer reads its result.
bool MergePadIntoUsersPass::Run(Graph& graph) {
  for (auto position = graph.begin(); position != graph.end();) {
    Layer& layer = *position++;
    const auto* pad = layer.As<PadLayer>();
    const auto padding = pad ? GetSpatialPadding(*pad) : std::nullopt;
    if (!padding) continue;

    // MergePadIntoUser can take the current use out of this list. The list's iterator allows for
    // that.
    for (const InputLink& use : pad->GetOutput()->uses) {
      if (IsReadAsImage(use)) MergePadIntoUser(graph, *pad, *padding, *use.user, isSupported);
    }
    if (pad->GetOutput()->uses.empty()) graph.Erase(&layer);
  }
  return true;
}

}  // namespace quiren::qir
