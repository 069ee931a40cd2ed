#include "proprietary/backends/zuna/Pooling.h"

namespace quiren::zuna {

using qir::Dimensions;

bool IsSupportedGlobalPool2D(const qir::Pool2DBase& layer, const PoolingLimits& getLimits) {
  const qir::Shape& input = layer.GetInput(0)->shape;
  const qir::Shape& output = layer.GetOutput()->shape;
  const auto [width, height] = layer.filterShape;
  if (layer.padding.IsNonZero() || width != input[Dimensions::W] ||
      height != input[Dimensions::H] || output[Dimensions::H] != 1 || output[Dimensions::W] != 1) {
    return false;
  }
  const auto [smallest, largest] = getLimits(/*global=*/true, layer);
  const uint64_t area = uint64_t{width} * height;
  return area >= smallest && area <= largest;
}

bool IsCustomPoolingLayer(const qir::BackendCustomLayer& layer) {
  return layer.opName == "Recip2DSum" || layer.opName == "RecipSqrtOf2DMean";
}

}  // namespace quiren::zuna
