#include "proprietary/backends/zuna/WindowFit.h"

#include <utility>

namespace quiren::zuna {
namespace {

using qir::Dimensions;

// How a window moves over a feature map, along one axis.
struct WindowWalk {
  uint64_t window, stride;
  uint64_t positions;     // of the window: one for each row or column of the result
  uint64_t paddedExtent;  // of the feature map, with the padding on both sides
};

// Returns how many rows or columns the windows cover together.
uint64_t GetReach(const WindowWalk& walk) {
  return walk.window + (walk.positions - 1) * walk.stride;
}
bool Fits(const WindowWalk& walk) { return GetReach(walk) <= walk.paddedExtent; }

// Returns whether the windows fit, and one more wouldn't. `paddingAtEnd` is the padding at the
// bottom or on the right. If there is any, the last window must also reach the end of the feature
// map.
bool Matches(const WindowWalk& walk, uint64_t paddingAtEnd) {
  const uint64_t reach = GetReach(walk);
  const bool hasRoomForAnother = reach + walk.stride <= walk.paddedExtent;
  if (!Fits(walk) || hasRoomForAnother) return false;
  const bool reachesEndOfMap = reach + paddingAtEnd >= walk.paddedExtent;
  return paddingAtEnd == 0 || reachesEndOfMap;
}

uint32_t Along(Dimensions::Index axis, const NNSize& size) {
  return axis == Dimensions::W ? size.width : size.height;
}
// Returns the padding of both sides.
uint64_t Along(Dimensions::Index axis, const NNPadding& padding) {
  return axis == Dimensions::W ? uint64_t{padding.left} + padding.right
                               : uint64_t{padding.top} + padding.bottom;
}

}  // namespace

// Returns how the convolution's window moves along the axis: its size, its stride, the number of
// its positions, and the extent of the feature map over which it moves.
static WindowWalk GetWalk(Dimensions::Index axis, const qir::Conv2DBase& layer) {
  constexpr uint32_t kFilter = 1;  // operand
  uint64_t extent = layer.GetInput(0)->shape[axis], positions = layer.GetOutput()->shape[axis];

  // A transposed convolution has a window for each pixel of its input, which moves over the result.
  if (layer.Is<qir::TransposeConv2DLayer>()) std::swap(extent, positions);

  // A TransposeConv2DVariant moves its window over its input, with zeros between the pixels.
  if (const auto* transposed = layer.As<qir::TransposeConv2DVariant>()) {
    extent += (extent - 1) * Along(axis, transposed->deconvRate);
  }

  // A dilated window reads only some of the rows or columns that it covers: one for each tap.
  const uint64_t taps = layer.GetInput(kFilter)->shape[axis];
  return {.window = (taps - 1) * Along(axis, layer.dilationRate) + 1,
          .stride = Along(axis, layer.stride),
          .positions = positions,
          .paddedExtent = extent + Along(axis, layer.padding)};
}

static WindowWalk GetWalk(Dimensions::Index axis, const qir::Pool2DBase& layer) {
  return {.window = Along(axis, layer.filterShape),
          .stride = Along(axis, layer.stride),
          .positions = layer.GetOutput()->shape[axis],
          .paddedExtent = layer.GetInput(0)->shape[axis] + Along(axis, layer.padding)};
}

static uint64_t GetPaddingAtEnd(Dimensions::Index axis, const NNPadding& padding) {
  return axis == Dimensions::W ? padding.right : padding.bottom;
}

bool ConvWindowFits(Dimensions::Index axis, const qir::Conv2DBase& layer) {
  return Fits(GetWalk(axis, layer));
}
bool PoolWindowFits(Dimensions::Index axis, const qir::Pool2DBase& layer) {
  return Fits(GetWalk(axis, layer));
}
bool ConvWindowsMatch(Dimensions::Index axis, const qir::Conv2DBase& layer) {
  return Matches(GetWalk(axis, layer), GetPaddingAtEnd(axis, layer.padding));
}
bool PoolWindowsMatch(Dimensions::Index axis, const qir::Pool2DBase& layer) {
  return Matches(GetWalk(axis, layer), GetPaddingAtEnd(axis, layer.padding));
}

// Returns whether the pool's windows stay inside the padded volume along this axis. The result has
// an element for each window, and the model may state a result that is too large.
bool Pool3DWindowFits(VolumeAxis axis, const qir::Pool3DBase& layer) {
  const auto alongAxis = [axis](const NNSize3D& size) {
    return axis == VolumeAxis::kDepth    ? size.depth
           : axis == VolumeAxis::kHeight ? size.height
                                         : size.width;
  };
  const auto& [front, back, top, right, bottom, left] = layer.padding;
  const uint64_t padding = axis == VolumeAxis::kDepth    ? uint64_t{front} + back
                           : axis == VolumeAxis::kHeight ? uint64_t{top} + bottom
                                                         : uint64_t{left} + right;

  // The values of VolumeAxis are positions in the extents of a volume.
  const size_t axisIndex = static_cast<size_t>(axis);
  return Fits({.window = alongAxis(layer.filterShape),
               .stride = alongAxis(layer.stride),
               .positions = layer.GetOutput()->shape[axisIndex],
               .paddedExtent = layer.GetInput(0)->shape[axisIndex] + padding});
}

}  // namespace quiren::zuna
