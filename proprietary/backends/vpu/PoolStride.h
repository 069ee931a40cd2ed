#pragma once

#include <algorithm>

#include "qir/Layers.h"

namespace quiren::vpu {

// Returns the stride for the command of a pool. The DSP has only one stride for both axes, but
// doesn't need any along an axis on which only one window lies. So this is the stride of an axis
// with several windows.
inline uint32_t GetPoolStride(const qir::Pool2DBase& layer) {
  const qir::Dimensions output = qir::NormalizeTo4D(layer.GetOutput()->shape);
  const auto [width, height] = layer.stride;
  if (output[2] > 1) return width;
  // If there is only one window, either stride would do. Takes the larger one.
  return output[1] > 1 ? height : std::max(width, height);
}

}  // namespace quiren::vpu
