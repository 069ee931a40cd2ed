#pragma once

#include "proprietary/backends/kipu/tiles/BufferPlanner.h"

namespace quiren::kipu {

// Lists the copies, fills and kernels ("tile operations") for all tiles of all fusions, each with
// the tile operations that it waits for. Copies for one tile can run while kernels still work on
// the tile before. Also sets the buffers of the tiles in `fusions`. Each kernel points to its job
// in `fusions` (`KernelOp::job`).
std::vector<std::unique_ptr<TileOp>> EmitTileJobOps(const TileContext& context, MemCtrl& memory,
                                                    const BufferPlanner& buffers,
                                                    std::vector<OpFusionConfig>& fusions);

}  // namespace quiren::kipu
