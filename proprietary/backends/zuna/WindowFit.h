#pragma once

#include "qir/Layers.h"

// Whether a layer's windows stay inside of its padded picture, along one axis: it may claim a
// larger result than they make.

namespace quiren::zuna {

// H or W.
bool ConvWindowFits(qir::Dimensions::Index axis, const qir::Conv2DBase& layer);
bool PoolWindowFits(qir::Dimensions::Index axis, const qir::Pool2DBase& layer);

enum class VolumeAxis : uint8_t { kDepth = 1, kHeight, kWidth };
bool Pool3DWindowFits(VolumeAxis axis, const qir::Pool3DBase& layer);

}  // namespace quiren::zuna
