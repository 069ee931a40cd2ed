#pragma once

#include "qir/Layers.h"

// Whether a layer's windows stay inside of its padded picture, along one axis: it may claim a
// larger result than they make.

namespace quiren::zuna {

// H or W.
bool ConvWindowFits(qir::Dimensions::Index axis, const qir::Conv2DBase& layer);
bool PoolWindowFits(qir::Dimensions::Index axis, const qir::Pool2DBase& layer);

// The same, and the result has all rows or columns that the windows make. Where there is padding
// behind the picture, the last window reaches the picture's end: padding could only be cut off.
bool ConvWindowsMatch(qir::Dimensions::Index axis, const qir::Conv2DBase& layer);
bool PoolWindowsMatch(qir::Dimensions::Index axis, const qir::Pool2DBase& layer);

enum class VolumeAxis : uint8_t { kDepth = 1, kHeight, kWidth };
bool Pool3DWindowFits(VolumeAxis axis, const qir::Pool3DBase& layer);

}  // namespace quiren::zuna
