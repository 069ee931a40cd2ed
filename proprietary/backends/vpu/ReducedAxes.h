#pragma once

#include <optional>

#include "qir/LayerQueries.h"
#include "qir/Layers.h"

namespace quiren::vpu {

// The axes that operand 1 names, as bits: 0 is channels, 3 pictures. Nothing when it names none, or
// one that isn't there.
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
