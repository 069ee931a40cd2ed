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
  bool isWhole;     // whether `factor` is exact, and not rounded
  uint32_t factor;  // by which the resize enlarges or reduces, rounded down
};

// Returns how many pixels a resize by `factor` makes of `pixels` along an axis. With aligned
// corners, the last pixel makes only one: with a factor of 2, 3 pixels become 5 instead of 6.
uint32_t Enlarge(uint32_t pixels, uint32_t factor, bool alignCorners) {
  return alignCorners ? (pixels - 1) * factor + 1 : pixels * factor;
}

// The reverse of Enlarge: returns how many pixels a resize by `factor` turns into `pixels` pixels.
// For example, with aligned corners and a factor of 2, it turns 3 pixels into 5. So this function
// returns 3 if `pixels` is 5.
uint32_t Reduce(uint32_t pixels, uint32_t factor, bool alignCorners) {
  return alignCorners ? (pixels - 1) / factor + 1 : pixels / factor;
}

// Returns whether a transposed convolution can be cut along the axis.
bool CanCutTransposed(const Layer& layer, graphite::Axis axis) {
  const std::optional<Window> window = graphite::GetWindow(layer, axis);
  if (!window) return true;
  // Get the layer's own padding at the end of the axis. Normally, this is `window->after`. But for
  // a TransposeConv2DVariant, `window->after` is `reach - 1 - padding`.
  const uint32_t padding =
      layer.Is<qir::TransposeConv2DVariant>() ? window->reach - 1 - window->after : window->after;
  return window->stride > 1 && window->reach >= window->stride && padding < window->stride;
}

// Returns whether a resize can be cut along the axis. Each tile must have the scale of the whole
// image. So rows and columns can only be cut if the resize enlarges or reduces them by a whole
// factor, such as 3.
bool CanCutResize(const Layer& layer, graphite::Axis axis) {
  const bool isResized = axis == Dimensions::H || axis == Dimensions::W;
  return !isResized || Scale(layer, axis).isWhole;
}

// Returns whether the layer can be cut along every axis that graphite::Tiler::CanCutKind allows.
bool CanCutAlongAllAxes(const Layer& layer) {
  using namespace qir;  // NOLINT: a list of its layers
  return layer.Is<ReLULayer, ReLU1Layer, ReLU6Layer, SigmoidLayer, TanhLayer, PReluLayer, AbsLayer,
                  Pool2DBase, Conv2DLayer, DepthwiseConv2DLayer, ChannelWiseAddLayer,
                  ChannelWiseMulLayer, ConcatLayer>();
}
// Returns whether the layer can be cut along the batch at most, but not along its rows, columns or
// channels.
bool CanOnlyCutBatch(const Layer& layer) {
  using namespace qir;  // NOLINT: a list of its layers
  return layer.Is<EluLayer, NegLayer, DepthToSpaceLayer, SpaceToDepthLayer, LoadLayer, ReshapeLayer,
                  TransposeLayer>();
}

}  // namespace

// Returns whether the accelerator can compute the layer in tiles that are cut along this axis.
bool Tiler::CanCutKind(const Layer& layer, Axis axis) const {
  // For transposed convolutions, only CanCutTransposed decides. The general rules below don't apply
  // to them, and would refuse each TransposeConv2DVariant.
  if (layer.Is<qir::TransposeConv2DLayer, qir::TransposeConv2DVariant>()) {
    return CanCutTransposed(layer, axis);
  }
  // All other layers must first pass the general rules, which hold for every accelerator.
  if (!graphite::Tiler::CanCutKind(layer, axis)) return false;

  if (layer.Is<qir::ResizeLayer>()) return CanCutResize(layer, axis);
  if (layer.Is<qir::ElementWiseBase>()) {
    // Element-wise layers are only cut if other layers compute both operands.
    return layer.GetInput(0)->IsOpResult() && layer.GetInput(1)->IsOpResult();
  }
  if (CanOnlyCutBatch(layer)) return axis == Dimensions::N;
  return CanCutAlongAllAxes(layer);
}

// Returns the distance between the positions in the layer's result where a tile should begin. At
// other positions, an enlarging resize or a transposed convolution would have to compute more than
// the tile needs.
uint32_t Tiler::GetTileStep(const Layer& layer, Axis axis) {
  if (layer.Is<qir::ResizeLayer>()) return Scale(layer, axis).factor;
  const std::optional<Window> window = graphite::GetWindow(layer, axis);
  return window && window->isTransposed ? window->stride : 1;
}

// Returns which rows or columns of an enlarged image a tile computes if only the range `result` is
// needed. A resize by a factor of 2 turns each row of the input into two rows. The tile always
// computes both of them for each row that it reads.
//
// For example, rows 5 to 8 of the result are needed. They come from the input rows 2 to 4, and the
// tile also reads row 5 to interpolate. So it computes the rows 4 to 11. With aligned corners, the
// last row that it reads only becomes one row, and it computes the rows 4 to 10.
static graphite::Range WidenToInputPixels(const qir::ResizeLayer& resize, graphite::Axis axis,
                                          uint32_t factor, graphite::Range result) {
  const uint32_t firstPixel = result.begin / factor;
  const uint32_t lastPixel = (result.GetEnd() - 1) / factor;
  // The tile also reads the pixel behind the last one, if there is one, to interpolate.
  const uint32_t endOfRead = std::min(lastPixel + 2, resize.GetInput(0)->shape[axis]);
  return {firstPixel * factor, Enlarge(endOfRead - firstPixel, factor, resize.alignCorners)};
}

// Returns which range a layer computes along an axis if only the range `result` is needed. An
// enlarging resize can compute more than `result`: see WidenToInputPixels.
graphite::Range Tiler::GetComputed(const Layer& layer, Axis axis, Range result) const {
  const auto* resize = layer.As<qir::ResizeLayer>();
  if (!resize || axis == Dimensions::N || axis == Dimensions::C) {
    return graphite::Tiler::GetComputed(layer, axis, result);
  }
  const Scale scale(layer, axis);
  const bool isWholeResult = result.size == layer.GetOutput()->shape[axis];
  if (!scale.grows || isWholeResult) return result;
  return WidenToInputPixels(*resize, axis, scale.factor, result);
}

// Returns the part of the input that a resize reads for a part of its result, along one axis.
graphite::Range Tiler::ReadResize(const qir::ResizeLayer& layer, Axis axis, Range result) const {
  const Scale scale(layer, axis);
  if (scale.grows) {
    // GetComputed has widened `result` to all that the resize makes of whole rows or columns of the
    // input. For example, with a factor of 2, the rows 4 to 11 of the result come from the rows 2
    // to 5 of the input. So the divisions here leave no remainder.
    return {result.begin / scale.factor, Reduce(result.size, scale.factor, layer.alignCorners)};
  }
  return {result.begin * scale.factor, Enlarge(result.size, scale.factor, layer.alignCorners)};
}

}  // namespace quiren::zuna::V1_X
