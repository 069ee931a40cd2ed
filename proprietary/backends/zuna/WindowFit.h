#pragma once

#include "qir/Layers.h"

// Checks whether the windows of a convolution or pool stay inside the padded feature map, along one
// axis. A model can state the extents of the result. If it states too many rows, for example, the
// windows for the last rows reach beyond the padding.

namespace quiren::zuna {

// Return whether all windows of the layer lie inside its padded input, along `axis`, which is
// Dimensions::H or Dimensions::W. There is a window for each row or column of the layer's output.
//
// A TransposeConv2DLayer is an exception: it has a window for each row or column of its input, and
// all windows must lie inside its padded output. The input of a TransposeConv2DVariant includes the
// zeros that this layer inserts between the pixels.
bool ConvWindowFits(qir::Dimensions::Index axis, const qir::Conv2DBase& layer);
bool PoolWindowFits(qir::Dimensions::Index axis, const qir::Pool2DBase& layer);

// Return whether all windows fit into the padded feature map, without room for another one. If
// there is padding at the bottom (or on the right), the last window must also reach the last row
// (or column) of the feature map.
bool ConvWindowsMatch(qir::Dimensions::Index axis, const qir::Conv2DBase& layer);
bool PoolWindowsMatch(qir::Dimensions::Index axis, const qir::Pool2DBase& layer);

// The axes of a volume along which a layer moves its window. The values are their positions in
// the five extents of a volume: batch, depth, height, width, channels.
enum class VolumeAxis : uint8_t { kDepth = 1, kHeight, kWidth };
// Return whether all windows of the layer lie inside the padded volume, along `axis`.
bool Conv3DWindowFits(VolumeAxis axis, const qir::Conv3DLayer& layer);
bool Pool3DWindowFits(VolumeAxis axis, const qir::Pool3DBase& layer);

}  // namespace quiren::zuna
