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

// Maxima leave padding out, so zeros must not have won. The other pools do see the difference, and
// transposed convolutions crop by their padding.
bool MergeIntoPool(const SpatialPadding& padding, MaxPool2DLayer& pool) {
  const NNSize window = pool.filterShape;
  if (pool.padding.IsNonZero() || !IsNeverNegative(*pool.GetInput(0))) return false;
  const NNPadding merged = GetPadding(padding, pool.GetOutput()->shape, pool.stride, window);
  if (!CanPadItself(merged, window)) return false;
  pool.padding = merged;
  return true;
}

bool MergeIntoConvolution(const SpatialPadding& padding, Conv2DBase& layer) {
  const Shape& filter = layer.GetInput(1)->shape;
  if (layer.padding.IsNonZero() || filter.IsDynamic()) return false;
  const auto getWindow = [](uint32_t dilation, uint32_t extent) {
    return dilation * (extent - 1) + 1;
  };
  const NNSize window{getWindow(layer.dilationRate.width, filter[Dimensions::W]),
                      getWindow(layer.dilationRate.height, filter[Dimensions::H])};
  const NNPadding merged = GetPadding(padding, layer.GetOutput()->shape, layer.stride, window);
  if (!CanPadItself(merged, window)) return false;
  layer.padding = merged;
  return true;
}

// The layer reads the picture itself by now.
bool Merge(const SpatialPadding& padding, Layer& user) {
  if (auto* pool = user.As<MaxPool2DLayer>()) return MergeIntoPool(padding, *pool);
  return user.Is<Conv2DLayer, DepthwiseConv2DLayer, GroupConv2DLayer>() &&
         MergeIntoConvolution(padding, *user.As<Conv2DBase>());
}

}  // namespace

bool MergePadIntoUsersPass::Run(Graph& graph) {
  for (auto position = graph.begin(); position != graph.end();) {
    Layer& layer = *position++;
    const auto* pad = layer.As<PadLayer>();
    const auto padding = pad ? GetSpatialPadding(*pad) : std::nullopt;
    if (!padding) continue;

    Tensor* input = pad->GetInput(0);
    for (InputLink& use : pad->GetOutput()->uses) {
      Layer& user = *use.user;
      if (&use != &user.GetInputs()[0] || !user.Is<Conv2DBase, MaxPool2DLayer>()) continue;
      Graph candidate(graph.module);
      Layer* merged = candidate.PushBack(graph.GetContext().Clone(user));
      merged->SetInput(0, input);
      if (!Merge(*padding, *merged)) continue;
      if (isSupported && !isSupported({pad, &user}, candidate)) continue;
      use.Set(input);
      Merge(*padding, user);
    }
    if (pad->GetOutput()->uses.empty()) graph.Erase(&layer);
  }
  return true;
}

}  // namespace quiren::qir
