#pragma once

#include "proprietary/backends/kipu/tiles/TileContext.h"

namespace quiren::kipu {

// Cuts each group of layers into tiles whose buffers should fit in L1. Tries a few sizes, and takes
// the largest one that fits, or the first one if none does. Buffers for which L1 then has no room
// lie in L2 or DRAM. If a group can't be cut, or if the setting `autoTiling` is off, each of its
// layers becomes a fusion of its own, with whole tensors. `memory` holds what the operations
// requested themselves, which leaves less room for tiles. Returns false and logs the reason on
// failure, for example if an operation returns an impossible result.
bool RunAutoTiling(const TileContext& context, const MemCtrl& memory,
                   const std::vector<std::vector<uint32_t>>& groups,
                   std::vector<OpFusionConfig>& fusions);

// Returns a reason why the operations `ops` can't run together, tile by tile, or nullptr if this
// function finds none. `cutInputs` are the tensors from outside of the group that the operations
// read tile by tile, and not as a whole.
const char* FindObstacle(const TileContext& context, const std::vector<uint32_t>& ops,
                         const std::vector<Id>& cutInputs);

}  // namespace quiren::kipu
