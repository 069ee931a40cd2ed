#include <algorithm>

#include "qir/Graph.h"
#include "qir/passes/Passes.h"

namespace quiren::qir {
namespace {

constexpr uint32_t kPaddings = 1, kPaddingValue = 2;  // operands of a PadLayer
constexpr uint32_t kFilter = 1;                       // operand of a convolution

// The padding of a picture along its height or its width.
struct AxisPadding {
  uint32_t before, after;
  uint32_t extent;  // of the picture without padding
};

struct SpatialPadding {
  AxisPadding height, width;
};

// Returns the padding of a layer that only surrounds pictures with zeros. Returns std::nullopt if
// it pads with another value, or along the batch or the channels.
std::optional<SpatialPadding> GetSpatialPadding(const PadLayer& layer) {
  const Tensor* value = layer.GetInput(kPaddingValue);
  const auto paddings = GetConstantValues<int32_t>(layer.GetInput(kPaddings));
  const Shape& shape = layer.GetInput(0)->shape;
  if ((value && !value->IsInvalid()) || layer.GetOutput()->shape.GetRank() != 4 ||
      paddings.size() != 8 || !HasSameQuantization(shape, layer.GetOutput()->shape)) {
    return std::nullopt;
  }

  // Each axis has two values: the padding before it and the padding behind it.
  const auto before = [&](uint32_t axis) { return static_cast<uint32_t>(paddings[2 * axis]); };
  const auto after = [&](uint32_t axis) { return static_cast<uint32_t>(paddings[2 * axis + 1]); };
  using enum Dimensions::Index;
  if (before(N) || after(N) || before(C) || after(C)) return std::nullopt;
  return SpatialPadding{{before(H), after(H), shape[H]}, {before(W), after(W), shape[W]}};
}

// Returns how much padding a window reaches behind the picture when it takes `numResults` steps.
// That can be less than the PadLayer added: a window with a stride may skip the last pixels.
uint32_t GetPaddingAfter(const AxisPadding& axis, uint32_t numResults, int64_t stride,
                         int64_t window) {
  if (axis.extent == kDynamic || numResults == kDynamic) return axis.after;
  const int64_t reach = window + (int64_t{numResults} - 1) * stride;
  return std::max<int64_t>(0, reach - axis.extent - axis.before);
}

// Returns the padding that a layer with this result needs in place of the PadLayer's.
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

// Whether accelerators support the padding: they can add only so much, and each window must contain
// some of the picture.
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

// Returns the padding with which `layer` can read `picture` itself, in place of the picture that a
// PadLayer has surrounded with `padding`. Returns std::nullopt if it can't.
//
// Only convolutions and max pools can. Average pools don't count their own padding as elements, and
// transposed convolutions crop the result by it.
std::optional<NNPadding> FindOwnPadding(const SpatialPadding& padding, const Tensor& picture,
                                        Layer& layer) {
  NNSize stride, window;
  if (const auto* pool = layer.As<MaxPool2DLayer>()) {
    // A max pool ignores its own padding, while the zeros of a PadLayer are the maximum of a window
    // in which all other numbers are negative.
    if (!IsNeverNegative(picture)) return std::nullopt;
    stride = pool->stride;
    window = pool->filterShape;
  } else if (layer.Is<Conv2DLayer, DepthwiseConv2DLayer, GroupConv2DLayer>()) {
    const auto& convolution = *layer.As<Conv2DBase>();
    const Shape& filter = layer.GetInput(kFilter)->shape;
    if (filter.IsDynamic()) return std::nullopt;
    stride = convolution.stride;
    window = {convolution.dilationRate.width * (filter[Dimensions::W] - 1) + 1,
              convolution.dilationRate.height * (filter[Dimensions::H] - 1) + 1};
  } else {
    return std::nullopt;
  }

  if (GetOwnPadding(layer).IsNonZero()) return std::nullopt;
  const NNPadding own = GetPadding(padding, layer.GetOutput()->shape, stride, window);
  return IsSupportedPadding(own, window) ? std::optional(own) : std::nullopt;
}

// Lets the layer read `picture` and pad it.
void ReadWithPadding(Layer& layer, Tensor* picture, const NNPadding& padding) {
  layer.SetInput(0, picture);
  GetOwnPadding(layer) = padding;
}

}  // namespace

bool MergePadIntoUsersPass::Run(Graph& graph) {
  for (auto position = graph.begin(); position != graph.end();) {
    Layer& layer = *position++;
    const auto* pad = layer.As<PadLayer>();
    const auto spatialPadding = pad ? GetSpatialPadding(*pad) : std::nullopt;
    if (!spatialPadding) continue;

    Tensor* picture = pad->GetInput(0);
    for (const InputLink& use : pad->GetOutput()->uses) {
      Layer& user = *use.user;
      if (&use != &user.GetInputs()[0]) continue;
      const auto ownPadding = FindOwnPadding(*spatialPadding, *picture, user);
      if (!ownPadding) continue;
      if (isSupported) {
        Graph candidate(graph.module);
        ReadWithPadding(*candidate.PushBack(graph.GetContext().Clone(user)), picture, *ownPadding);
        if (!isSupported({pad, &user}, candidate)) continue;
      }
      ReadWithPadding(user, picture, *ownPadding);
    }
    if (pad->GetOutput()->uses.empty()) graph.Erase(&layer);
  }
  return true;
}

}  // namespace quiren::qir
