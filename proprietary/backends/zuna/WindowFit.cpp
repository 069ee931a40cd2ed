#include "proprietary/backends/zuna/WindowFit.h"

namespace quiren::zuna {
namespace {

using qir::Dimensions;

// How a window moves over a feature map, along one axis.
struct WindowWalk {
  uint64_t window, stride;
  uint64_t positions;     // how many positions the window takes
  uint64_t paddedExtent;  // of the feature map, with the padding on both sides
};

// Returns how many rows or columns the windows span together, with any gaps between them.
uint64_t GetReach(const WindowWalk& walk) {
  return walk.window + (walk.positions - 1) * walk.stride;
}
bool Fits(const WindowWalk& walk) { return GetReach(walk) <= walk.paddedExtent; }

// Returns whether all windows fit into the padded feature map, and one more window wouldn't.
// `paddingAtEnd` is the padding at the bottom or on the right. If it isn't 0, the last window must
// also reach the last row or column before this padding.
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
// Returns the padding of both sides together.
uint64_t GetTotalPadding(Dimensions::Index axis, const NNPadding& padding) {
  return axis == Dimensions::W ? uint64_t{padding.left} + padding.right
                               : uint64_t{padding.top} + padding.bottom;
}

// Returns the extent of a convolution's input. For a TransposeConv2DVariant, this includes the
// zeros that it first puts between the pixels.
uint64_t GetInputExtent(Dimensions::Index axis, const qir::Conv2DBase& layer) {
  const uint64_t input = layer.GetInput(0)->shape[axis];
  const auto* transposed = layer.As<qir::TransposeConv2DVariant>();
  if (!transposed) return input;
  const uint32_t zerosBetweenPixels = Along(axis, transposed->deconvRate);
  return input + (input - 1) * zerosBetweenPixels;
}

// Returns how many rows or columns the convolution's window covers, with the gaps of a dilation.
uint64_t GetWindowExtent(Dimensions::Index axis, const qir::Conv2DBase& layer) {
  constexpr uint32_t kFilter = 1;  // operand
  const uint64_t taps = layer.GetInput(kFilter)->shape[axis];
  return (taps - 1) * Along(axis, layer.dilationRate) + 1;
}

}  // namespace

// Returns how the convolution's window moves along the axis. Normally, it moves over the input, and
// takes a position for each pixel of the output. The window of a TransposeConv2DLayer moves over
// the output, and takes a position for each pixel of the input.
static WindowWalk GetWalk(Dimensions::Index axis, const qir::Conv2DBase& layer) {
  const uint64_t input = GetInputExtent(axis, layer), output = layer.GetOutput()->shape[axis];
  const bool movesOverOutput = layer.Is<qir::TransposeConv2DLayer>();
  const uint64_t extent = movesOverOutput ? output : input;
  const uint64_t positions = movesOverOutput ? input : output;
  return {.window = GetWindowExtent(axis, layer),
          .stride = Along(axis, layer.stride),
          .positions = positions,
          .paddedExtent = extent + GetTotalPadding(axis, layer.padding)};
}

static WindowWalk GetWalk(Dimensions::Index axis, const qir::Pool2DBase& layer) {
  return {.window = Along(axis, layer.filterShape),
          .stride = Along(axis, layer.stride),
          .positions = layer.GetOutput()->shape[axis],
          .paddedExtent = layer.GetInput(0)->shape[axis] + GetTotalPadding(axis, layer.padding)};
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

static uint32_t Along(VolumeAxis axis, const NNSize3D& size) {
  if (axis == VolumeAxis::kDepth) return size.depth;
  return axis == VolumeAxis::kHeight ? size.height : size.width;
}
// Returns the padding of both sides together.
static uint64_t GetTotalPadding(VolumeAxis axis, const NNPadding3D& padding) {
  if (axis == VolumeAxis::kDepth) return uint64_t{padding.front} + padding.back;
  if (axis == VolumeAxis::kHeight) return uint64_t{padding.top} + padding.bottom;
  return uint64_t{padding.left} + padding.right;
}

// Returns whether a layer's windows stay inside the padded volume along this axis, if each has
// `window` elements. There is a window for each element of the layer's output. If the model states
// an output that is too large, the last windows reach beyond the padding.
template <typename L>
static bool WindowFits(VolumeAxis axis, const L& layer, uint64_t window) {
  const size_t i = static_cast<size_t>(axis);  // position in the extents of a volume
  return Fits({.window = window,
               .stride = Along(axis, layer.stride),
               .positions = layer.GetOutput()->shape[i],
               .paddedExtent = layer.GetInput(0)->shape[i] + GetTotalPadding(axis, layer.padding)});
}
bool Conv3DWindowFits(VolumeAxis axis, const qir::Conv3DLayer& layer) {
  constexpr uint32_t kFilter = 1;  // operand
  const uint64_t taps = layer.GetInput(kFilter)->shape[static_cast<size_t>(axis)];
  return WindowFits(axis, layer, (taps - 1) * Along(axis, layer.dilationRate) + 1);
}
bool Pool3DWindowFits(VolumeAxis axis, const qir::Pool3DBase& layer) {
  return WindowFits(axis, layer, Along(axis, layer.filterShape));
}

}  // namespace quiren::zuna
