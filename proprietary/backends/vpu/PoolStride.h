#pragma once

#include <algorithm>

#include "qir/Layers.h"

namespace quiren::vpu {

// Returns the stride for the command of a pool. The command has only one stride for both axes. An
// axis with a single window needs no stride, so this function returns the stride of an axis with
// several windows.
inline uint32_t GetPoolStride(const qir::Pool2DBase& layer) {
  const qir::Dimensions output = qir::NormalizeTo4D(layer.GetOutput()->shape);
  const auto [width, height] = layer.stride;
  if (output[2] > 1) return width;
  // A result of one pixel has a single window, which doesn't move. So both strides would be right,
  // and this returns the larger one.
  return output[1] > 1 ? height : std::max(width, height);
}

}  // namespace quiren::vpu
