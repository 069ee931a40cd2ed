#include "proprietary/backends/zuna/v1/graphite/TilerV1.h"

namespace quiren::zuna::V1_X {

using graphite::Window;
using qir::Dimensions;
using qir::Layer;

namespace {

// The scale of a resize along an axis.
struct Scale {
  Scale(const Layer& resize, graphite::Axis axis) {
    const uint32_t from = resize.GetInput(0)->shape[axis], to = resize.GetOutput()->shape[axis];
    // With aligned corners, the scale is the ratio of the distances from the first to the last
    // pixel, which are one less than the extents.
    const uint32_t corner = resize.As<qir::ResizeLayer>()->alignCorners;
    const uint32_t large = std::max(from, to) - corner, small = std::min(from, to) - corner;
    grows = to > from;
    factor = small == 0 ? 1 : large / small;
    isWhole = small != 0 && large % small == 0;
  }

  bool grows;       // whether the result is larger than the input
  bool isWhole;     // whether the larger extent is a multiple of the smaller one
  uint32_t factor;  // the larger extent divided by the smaller one, rounded down
};

// Returns whether a transposed convolution can be cut along the axis.
bool CanCutTransposed(const Layer& layer, graphite::Axis axis) {
  const std::optional<Window> window = graphite::GetWindow(layer, axis);
  if (!window) return true;
  // How many rows or columns of the full result are left out at its end. For a
  // TransposeConv2DLayer, that is `window->after`. For a TransposeConv2DVariant, `window->after` is
  // the padding behind the input, from which the number follows.
  const uint32_t after =
      layer.Is<qir::TransposeConv2DVariant>() ? window->reach - 1 - window->after : window->after;
  return window->stride > 1 && window->reach >= window->stride && after < window->stride;
}

}  // namespace

// Returns whether the accelerator can compute the layer in tiles that are cut along this axis. ZUNA
// 1.5 to 2.0 have rules of their own for transposed convolutions. For all other layers, their rules
// come on top of the general ones for all accelerators.
bool Tiler::CanCutKind(const Layer& layer, Axis axis) const {
  using namespace qir;  // NOLINT: thirty kinds
  if (layer.Is<TransposeConv2DLayer, TransposeConv2DVariant>()) {
    return CanCutTransposed(layer, axis);
  }
  if (!graphite::Tiler::CanCutKind(layer, axis)) return false;

  // These layers can be cut along all axes that the general rules allow.
  if (layer.Is<ReLULayer, ReLU1Layer, ReLU6Layer, SigmoidLayer, TanhLayer, PReluLayer, AbsLayer,
               Pool2DBase, Conv2DLayer, DepthwiseConv2DLayer, ChannelWiseAddLayer,
               ChannelWiseMulLayer, ConcatLayer>()) {
    return true;
  }

  if (layer.Is<ElementWiseBase>()) {  // only if both operands are results of layers
    return layer.GetInput(0)->IsOpResult() && layer.GetInput(1)->IsOpResult();
  }

  if (layer.Is<ResizeLayer>()) {
    // Each tile must have the scale of the whole image, and so the scale must be a whole number.
    return axis == Dimensions::N || axis == Dimensions::C || Scale(layer, axis).isWhole;
  }

  // Some further layers can only be cut along the batch.
  return axis == Dimensions::N && layer.Is<EluLayer, NegLayer, DepthToSpaceLayer, SpaceToDepthLayer,
                                           LoadLayer, ReshapeLayer, TransposeLayer>();
}

// Returns the distance between the positions in the layer's result where a tile should begin. At
// other positions, an enlarging resize or a transposed convolution would have to compute more than
// the tile needs.
uint32_t Tiler::GetTileStep(const Layer& layer, Axis axis) {
  if (layer.Is<qir::ResizeLayer>()) return Scale(layer, axis).factor;
  const std::optional<Window> window = graphite::GetWindow(layer, axis);
  return window && window->isTransposed ? window->stride : 1;
}

// Returns which part of the layer's result a tile has to compute to get `result`, along one axis. A
// resize that enlarges computes more than `result`: it makes `factor` pixels of each input pixel,
// and a tile has all pixels that are made of the input pixels it reads. If there is an input pixel
// behind those of `result`, it reads this, too, to interpolate the last pixels of `result`.
graphite::Range Tiler::GetComputed(const Layer& layer, Axis axis, Range result) const {
  const auto* resize = layer.As<qir::ResizeLayer>();
  if (!resize || axis == Dimensions::N || axis == Dimensions::C) {
    return graphite::Tiler::GetComputed(layer, axis, result);
  }

  const Scale scale(layer, axis);
  if (!scale.grows || result.size == layer.GetOutput()->shape[axis]) return result;

  // The input pixels from `first` to before `end`.
  const uint32_t inputExtent = layer.GetInput(0)->shape[axis], factor = scale.factor;
  const uint32_t first = result.begin / factor;
  const uint32_t end = std::min((result.GetEnd() - 1) / factor + 2, inputExtent);

  // With aligned corners, the last input pixel makes only one pixel.
  const uint32_t size = (end - first) * factor;
  return {first * factor, resize->alignCorners ? size - factor + 1 : size};
}

// Returns the part of the input that a resize reads for a part of its result, along one axis. One
// of the two is larger by `factor`. With aligned corners, n pixels become (n - 1) * factor + 1.
graphite::Range Tiler::ReadResize(const qir::ResizeLayer& layer, Axis axis, Range result) const {
  const Scale scale(layer, axis);
  const uint32_t factor = scale.factor;

  if (!scale.grows) {
    const uint32_t size =
        layer.alignCorners ? (result.size - 1) * factor + 1 : result.size * factor;
    return {result.begin * factor, size};
  }

  return {result.begin / factor,
          layer.alignCorners ? (result.size - 1) / factor + 1 : result.size / factor};
}

}  // namespace quiren::zuna::V1_X
