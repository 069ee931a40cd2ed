#pragma once

#include <optional>

#include "qir/LayerQueries.h"
#include "qir/Layers.h"

namespace quiren::vpu {

// Returns the axes that operand 1 of a reduction names, as bits that count from the last axis: in a
// tensor with four axes, bit 0 stands for the channels and bit 3 for the batch. Returns
// std::nullopt if the operand has no constant data, names no axis, or names one that isn't among
// the last four of the input.
inline std::optional<uint32_t> GetReducedAxes(const qir::ReduceBase& layer) {
  const int64_t rank = layer.GetInput(0)->shape.GetRank();
  uint32_t axes = 0;
  for (const int64_t axis : qir::GetConstantValues<int32_t>(layer.GetInput(1))) {
    const int64_t fromEnd = axis < 0 ? -axis : rank - axis;
    if (fromEnd < 1 || fromEnd > std::min<int64_t>(rank, 4)) return std::nullopt;
    axes |= 1 << (fromEnd - 1);
  }
  return axes ? std::optional(axes) : std::nullopt;
}

}  // namespace quiren::vpu
