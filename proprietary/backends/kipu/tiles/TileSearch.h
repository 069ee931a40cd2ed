#pragma once

#include "proprietary/backends/kipu/tiles/TileContext.h"

namespace quiren::kipu {

// Cuts each group into tiles as large as its buffers fit in L1. Operations of a group that can't be
// cut as one run alone, with whole tensors. `memory` has what the operations asked for themselves;
// it stays as it is. False, and the reason in the log, when an operation gives an impossible
// answer.
bool RunAutoTiling(const TileContext& context, const MemCtrl& memory,
                   const std::vector<std::vector<uint32_t>>& groups,
                   std::vector<OpFusionConfig>& fusions);

// Why these operations can't work tile by tile as one; null when they can. `cutInputs` are those of
// their inputs that are cut.
const char* FindObstacle(const TileContext& context, const std::vector<uint32_t>& ops,
                         const std::vector<Id>& cutInputs);

}  // namespace quiren::kipu
