#pragma once

#include "qir/Layers.h"

// Whether the windows of a convolution or pool stay inside the padded feature map, along one axis.
// They can reach beyond it, since a model may state a larger result than its windows produce.

namespace quiren::zuna {

// Returns whether all windows that the stated result needs lie inside the padded feature map.
// `axis` is Dimensions::H or Dimensions::W.
bool ConvWindowFits(qir::Dimensions::Index axis, const qir::Conv2DBase& layer);
bool PoolWindowFits(qir::Dimensions::Index axis, const qir::Pool2DBase& layer);

// Returns whether the windows fit, and another one wouldn't: the result has every row or column
// that it can have. If the bottom (or right) is padded, then only padding may lie beyond the last
// window, no row (or column) of the feature map itself.
bool ConvWindowsMatch(qir::Dimensions::Index axis, const qir::Conv2DBase& layer);
bool PoolWindowsMatch(qir::Dimensions::Index axis, const qir::Pool2DBase& layer);

// The values are the positions of these axes in the five extents (N, D, H, W, C) of a volume.
enum class VolumeAxis : uint8_t { kDepth = 1, kHeight, kWidth };
bool Pool3DWindowFits(VolumeAxis axis, const qir::Pool3DBase& layer);

}  // namespace quiren::zuna
