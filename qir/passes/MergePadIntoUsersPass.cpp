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
  uint32_t extent;  // of the image without padding
};

struct SpatialPadding {
  AxisPadding height, width;
};

// Returns the padding that the layer adds to the height and width of images. Returns std::nullopt
// if a convolution or pool couldn't add it itself, for example because the layer has a padding
// value of its own, or also pads the batch or the channels.
std::optional<SpatialPadding> GetSpatialPadding(const PadLayer& layer) {
  const Tensor* value = layer.GetInput(kPaddingValue);
  const bool padsWithZeros = !value || value->IsInvalid();
  const auto paddings = GetConstantValues<int32_t>(layer.GetInput(kPaddings));
  const Shape& shape = layer.GetInput(0)->shape;
  if (!padsWithZeros || layer.GetOutput()->shape.GetRank() != 4 || paddings.size() != 8 ||
      !HasSameQuantization(shape, layer.GetOutput()->shape)) {
    return std::nullopt;
  }

  // Each axis has two values: the padding before it and the padding behind it.
  const auto before = [&](uint32_t axis) { return static_cast<uint32_t>(paddings[2 * axis]); };
  const auto after = [&](uint32_t axis) { return static_cast<uint32_t>(paddings[2 * axis + 1]); };
  using enum Dimensions::Index;
  if (before(N) || after(N) || before(C) || after(C)) return std::nullopt;
  return SpatialPadding{{before(H), after(H), shape[H]}, {before(W), after(W), shape[W]}};
}

// Returns how many pixels of padding the window of a layer reaches behind the image, if the result
// has `numResults` pixels along this axis. That can be less than the PadLayer added: a window with
// a stride may skip the last pixels.
uint32_t GetPaddingAfter(const AxisPadding& axis, uint32_t numResults, int64_t stride,
                         int64_t window) {
  if (axis.extent == kDynamic || numResults == kDynamic) return axis.after;
  const int64_t endOfLastWindow = window + (int64_t{numResults} - 1) * stride;
  return std::max<int64_t>(0, endOfLastWindow - axis.extent - axis.before);
}

// Returns the padding that a layer must add itself to compute this result without the PadLayer.
NNPadding GetPadding(const SpatialPadding& padding, const Shape& result, NNSize stride,
                     NNSize window) {
  const auto& [height, width] = padding;
  return {.top = height.before,
          .right = GetPaddingAfter(width, result[Dimensions::W], stride.width, window.width),
          .bottom = GetPaddingAfter(height, result[Dimensions::H], stride.height, window.height),
          .left = width.before};
}

bool IsNeverNegative(const Tensor& tensor) {
  const Layer* producer = tensor.GetProducer();
  return (producer && producer->Is<ReLULayer, ReLU6Layer>()) ||
         (IsUnsignedInteger(tensor.shape.type) && tensor.shape.GetZeroPoint() == 0);
}

// Returns true if accelerators can add the padding themselves. They can add up to 15 pixels, and
// each window must contain some of the image.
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

// A PadLayer has added `padding` to `image`, and `layer` reads the result. Returns the value that
// the layer's own parameter `padding` must get, so that it can read `image` directly and compute
// the same. Returns std::nullopt if that isn't possible.
//
// Only convolutions and max pools can do that. Average pools don't count their own padding as
// elements, and transposed convolutions crop the result by it.
std::optional<NNPadding> FindOwnPadding(const SpatialPadding& padding, const Tensor& image,
                                        Layer& layer) {
  NNSize stride, window;
  if (const auto* pool = layer.As<MaxPool2DLayer>()) {
    // A max pool ignores its own padding, but not the zeros of a PadLayer: these are the maximum
    // where all other numbers of a window are negative. So the image must have no negative numbers.
    if (!IsNeverNegative(image)) return std::nullopt;
    stride = pool->stride;
    window = pool->filterShape;
  } else if (layer.Is<Conv2DLayer, DepthwiseConv2DLayer, GroupConv2DLayer>()) {
    const auto& convolution = *layer.As<Conv2DBase>();
    const Shape& filter = layer.GetInput(kFilter)->shape;
    if (filter.IsDynamic()) return std::nullopt;
    stride = convolution.stride;
    // The elements of a filter with a dilation lie apart, so its window is larger.
    window = {convolution.dilationRate.width * (filter[Dimensions::W] - 1) + 1,
              convolution.dilationRate.height * (filter[Dimensions::H] - 1) + 1};
  } else {
    return std::nullopt;
  }

  // A layer that already adds padding itself stays as it is: the two paddings aren't combined.
  if (GetOwnPadding(layer).IsNonZero()) return std::nullopt;
  const NNPadding own = GetPadding(padding, layer.GetOutput()->shape, stride, window);
  return IsSupportedPadding(own, window) ? std::optional(own) : std::nullopt;
}

// Lets the layer read `image` and add the padding itself.
void ReadWithPadding(Layer& layer, Tensor* image, const NNPadding& padding) {
  layer.SetInput(0, image);
  GetOwnPadding(layer) = padding;
}

}  // namespace

// Lets convolutions and max pools behind a PadLayer read its operand and add the padding
// themselves. The PadLayer is erased if no other layer reads its result.
bool MergePadIntoUsersPass::Run(Graph& graph) {
  for (auto position = graph.begin(); position != graph.end();) {
    Layer& layer = *position++;
    const auto* pad = layer.As<PadLayer>();
    const auto spatialPadding = pad ? GetSpatialPadding(*pad) : std::nullopt;
    if (!spatialPadding) continue;

    Tensor* image = pad->GetInput(0);
    // ReadWithPadding takes the current use out of this list. The list's iterator allows for that.
    for (const InputLink& use : pad->GetOutput()->uses) {
      Layer& user = *use.user;
      // `use` is one of the user's operands. It must be operand 0: operand 1 can be a filter.
      const bool readsAsImage = &use == &user.GetInputs()[0];
      if (!readsAsImage) continue;
      const auto ownPadding = FindOwnPadding(*spatialPadding, *image, user);
      if (!ownPadding) continue;

      // Ask with a copy of the layer whether targets support it with the padding.
      if (isSupported) {
        Graph candidate(graph.module);
        ReadWithPadding(*candidate.PushBack(graph.GetContext().Clone(user)), image, *ownPadding);
        if (!isSupported({pad, &user}, candidate)) continue;
      }
      ReadWithPadding(user, image, *ownPadding);
    }
    if (pad->GetOutput()->uses.empty()) graph.Erase(&layer);
  }
  return true;
}

}  // namespace quiren::qir
