#pragma once

#include <algorithm>

#include "qir/Layers.h"

namespace quiren::vpu {

// The DSP has one stride for both axes. It isn't used along an axis where only one window lies.
inline uint32_t GetPoolStride(const qir::Pool2DBase& layer) {
  const qir::Dimensions output = qir::NormalizeTo4D(layer.GetOutput()->shape);
  const auto [width, height] = layer.stride;
  if (output[2] > 1) return width;
  // With a stride of 1, the DSP doesn't pad a window that has the picture's size.
  return output[1] > 1 ? height : std::max(width, height);
}

}  // namespace quiren::vpu
