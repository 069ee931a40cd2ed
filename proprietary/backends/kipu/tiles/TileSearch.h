#pragma once

#include "proprietary/backends/kipu/tiles/TileContext.h"

namespace quiren::kipu {

// Cuts each group of layers into the largest tiles that it finds whose buffers fit in L1. If there
// are none, it takes small tiles, whose buffers then lie elsewhere, too. If a group can't be cut,
// each of its layers becomes a fusion of its own, with whole tensors. `memory` holds what the
// operations requested themselves, which leaves less room for tiles. Returns false and logs the
// reason if an operation returns an impossible result.
bool RunAutoTiling(const TileContext& context, const MemCtrl& memory,
                   const std::vector<std::vector<uint32_t>>& groups,
                   std::vector<OpFusionConfig>& fusions);

// Returns the reason why these operations can't run together, tile by tile, or nullptr if they can.
// `cutInputs` are the inputs of the group that are cut into tiles.
const char* FindObstacle(const TileContext& context, const std::vector<uint32_t>& ops,
                         const std::vector<Id>& cutInputs);

}  // namespace quiren::kipu
