#pragma once

#include "proprietary/backends/kipu/tiles/TileContext.h"

namespace quiren::kipu {

// Cuts each group of layers into the largest tiles that it finds whose buffers fit in L1. If not
// even the first ones that it tries fit, it takes these, and some of their buffers then lie outside
// of L1. If a group can't be cut, or if the setting `autoTiling` is off, each of its layers becomes
// a fusion of its own, with whole tensors. `memory` holds what the operations requested themselves,
// which leaves less room for tiles. Returns false and logs the reason if an operation returns an
// impossible result.
bool RunAutoTiling(const TileContext& context, const MemCtrl& memory,
                   const std::vector<std::vector<uint32_t>>& groups,
                   std::vector<OpFusionConfig>& fusions);

// Returns the reason why the operations `ops` can't run together, tile by tile, or nullptr if they
// can. `cutInputs` are the tensors from outside of the group that the operations read tile by tile,
// and not as a whole.
const char* FindObstacle(const TileContext& context, const std::vector<uint32_t>& ops,
                         const std::vector<Id>& cutInputs);

}  // namespace quiren::kipu
