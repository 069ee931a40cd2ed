#include "proprietary/backends/zuna/WindowFit.h"

#include <utility>

namespace quiren::zuna {
namespace {

using qir::Dimensions;

struct Walk {
  uint64_t window, stride;
  uint64_t steps;   // positions of the window
  uint64_t extent;  // of what it is moved over, with the padding
};

uint64_t GetReach(const Walk& walk) { return walk.window + (walk.steps - 1) * walk.stride; }
bool Fits(const Walk& walk) { return GetReach(walk) <= walk.extent; }

bool Matches(const Walk& walk, uint64_t after) {
  return Fits(walk) && GetReach(walk) + walk.stride > walk.extent &&
         (after == 0 || GetReach(walk) + after >= walk.extent);
}

uint32_t Along(Dimensions::Index axis, const NNSize& size) {
  return axis == Dimensions::W ? size.width : size.height;
}
uint64_t Along(Dimensions::Index axis, const NNPadding& padding) {
  return axis == Dimensions::W ? uint64_t{padding.left} + padding.right
                               : uint64_t{padding.top} + padding.bottom;
}

}  // namespace

static Walk GetWalk(Dimensions::Index axis, const qir::Conv2DBase& layer) {
  uint64_t extent = layer.GetInput(0)->shape[axis], steps = layer.GetOutput()->shape[axis];
  if (layer.Is<qir::TransposeConv2DLayer>()) std::swap(extent, steps);
  if (const auto* transposed = layer.As<qir::TransposeConv2DVariant>()) {
    extent += (extent - 1) * Along(axis, transposed->deconvRate);
  }
  const uint64_t taps = layer.GetInput(1)->shape[axis];
  return {(taps - 1) * Along(axis, layer.dilationRate) + 1, Along(axis, layer.stride), steps,
          extent + Along(axis, layer.padding)};
}

static Walk GetWalk(Dimensions::Index axis, const qir::Pool2DBase& layer) {
  return {Along(axis, layer.filterShape), Along(axis, layer.stride), layer.GetOutput()->shape[axis],
          layer.GetInput(0)->shape[axis] + Along(axis, layer.padding)};
}

static uint64_t GetPaddingBehind(Dimensions::Index axis, const NNPadding& padding) {
  return axis == Dimensions::W ? padding.right : padding.bottom;
}

bool ConvWindowFits(Dimensions::Index axis, const qir::Conv2DBase& layer) {
  return Fits(GetWalk(axis, layer));
}
bool PoolWindowFits(Dimensions::Index axis, const qir::Pool2DBase& layer) {
  return Fits(GetWalk(axis, layer));
}
bool ConvWindowsMatch(Dimensions::Index axis, const qir::Conv2DBase& layer) {
  return Matches(GetWalk(axis, layer), GetPaddingBehind(axis, layer.padding));
}
bool PoolWindowsMatch(Dimensions::Index axis, const qir::Pool2DBase& layer) {
  return Matches(GetWalk(axis, layer), GetPaddingBehind(axis, layer.padding));
}

bool Pool3DWindowFits(VolumeAxis axis, const qir::Pool3DBase& layer) {
  const auto along = [axis](const NNSize3D& size) {
    return axis == VolumeAxis::kDepth    ? size.depth
           : axis == VolumeAxis::kHeight ? size.height
                                         : size.width;
  };
  const auto& [front, back, top, right, bottom, left] = layer.padding;
  const uint64_t padding = axis == VolumeAxis::kDepth    ? uint64_t{front} + back
                           : axis == VolumeAxis::kHeight ? uint64_t{top} + bottom
                                                         : uint64_t{left} + right;
  const size_t i = static_cast<size_t>(axis);
  return Fits({along(layer.filterShape), along(layer.stride), layer.GetOutput()->shape[i],
               layer.GetInput(0)->shape[i] + padding});
}

}  // namespace quiren::zuna
