#include <algorithm>

#include "qir/Graph.h"
#include "qir/passes/Passes.h"

namespace quiren::qir {
namespace {

// One side of the picture, along height or along width.
struct Axis {
  uint32_t before, after;  // the padding
  uint32_t extent;         // of the picture without it
};

struct SpatialPadding {
  Axis height, width;
};

// The zeros that the layer puts around a picture; nothing when it does anything else.
std::optional<SpatialPadding> GetSpatialPadding(const PadLayer& layer) {
  const Tensor* value = layer.GetInput(2);
  const auto paddings = GetConstantValues<int32_t>(layer.GetInput(1));
  const Shape& shape = layer.GetInput(0)->shape;
  if ((value && !value->IsInvalid()) || layer.GetOutput()->shape.GetRank() != 4 ||
      paddings.size() != 8 || !HasSameQuantization(shape, layer.GetOutput()->shape)) {
    return std::nullopt;
  }
  const auto at = [&](size_t i) { return static_cast<uint32_t>(paddings[i]); };
  if (at(0) || at(1) || at(6) || at(7)) return std::nullopt;
  return SpatialPadding{{at(2), at(3), shape[Dimensions::H]}, {at(4), at(5), shape[Dimensions::W]}};
}

// What a window that moves along the axis needs behind the picture for `results` steps.
uint32_t GetPaddingAfter(const Axis& axis, uint32_t results, int64_t stride, int64_t window) {
  if (axis.extent == kDynamic || results == kDynamic) return axis.after;
  return std::max<int64_t>(0, window + (int64_t{results} - 1) * stride - axis.extent - axis.before);
}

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

// Accelerators pad by no more than 15, and want every window to see some of the picture.
bool CanPadItself(const NNPadding& padding, const NNSize& window) {
  const uint32_t rows = std::max(padding.top, padding.bottom);
  const uint32_t columns = std::max(padding.left, padding.right);
  return rows < window.height && columns < window.width && std::max(rows, columns) < 16;
}

NNPadding& GetOwnPadding(Layer& layer) {
  auto* pool = layer.As<MaxPool2DLayer>();
  return pool ? pool->padding : layer.As<Conv2DBase>()->padding;
}

// By how much the layer has to pad `picture` itself; nothing when it can't. Pools other than those
// of maxima see the difference, and transposed convolutions crop by their padding.
std::optional<NNPadding> FindPadding(const SpatialPadding& frame, const Tensor& picture,
                                     Layer& layer) {
  NNSize stride, window;
  if (const auto* pool = layer.As<MaxPool2DLayer>()) {
    // Maxima leave padding out, so zeros must not have won.
    if (!IsNeverNegative(picture)) return std::nullopt;
    stride = pool->stride;
    window = pool->filterShape;
  } else if (layer.Is<Conv2DLayer, DepthwiseConv2DLayer, GroupConv2DLayer>()) {
    const auto& convolution = *layer.As<Conv2DBase>();
    const Shape& filter = layer.GetInput(1)->shape;
    if (filter.IsDynamic()) return std::nullopt;
    stride = convolution.stride;
    window = {convolution.dilationRate.width * (filter[Dimensions::W] - 1) + 1,
              convolution.dilationRate.height * (filter[Dimensions::H] - 1) + 1};
  } else {
    return std::nullopt;
  }
  if (GetOwnPadding(layer).IsNonZero()) return std::nullopt;
  const NNPadding padding = GetPadding(frame, layer.GetOutput()->shape, stride, window);
  return CanPadItself(padding, window) ? std::optional(padding) : std::nullopt;
}

void PadItself(Layer& layer, Tensor* picture, const NNPadding& padding) {
  layer.SetInput(0, picture);
  GetOwnPadding(layer) = padding;
}

}  // namespace

bool MergePadIntoUsersPass::Run(Graph& graph) {
  for (auto position = graph.begin(); position != graph.end();) {
    Layer& layer = *position++;
    const auto* pad = layer.As<PadLayer>();
    const auto frame = pad ? GetSpatialPadding(*pad) : std::nullopt;
    if (!frame) continue;

    Tensor* picture = pad->GetInput(0);
    for (const InputLink& use : pad->GetOutput()->uses) {
      Layer& user = *use.user;
      if (&use != &user.GetInputs()[0]) continue;
      const auto padding = FindPadding(*frame, *picture, user);
      if (!padding) continue;
      if (isSupported) {
        Graph candidate(graph.module);
        PadItself(*candidate.PushBack(graph.GetContext().Clone(user)), picture, *padding);
        if (!isSupported({pad, &user}, candidate)) continue;
      }
      PadItself(user, picture, *padding);
    }
    if (pad->GetOutput()->uses.empty()) graph.Erase(&layer);
  }
  return true;
}

}  // namespace quiren::qir
