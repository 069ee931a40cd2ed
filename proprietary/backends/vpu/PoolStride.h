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
  // Here, the result has a single column. If it has several rows, return the stride from row to
  // row. If it also has a single row, the pool has only one window. Then return the larger stride.
  return output[1] > 1 ? height : std::max(width, height);
}

}  // namespace quiren::vpu
