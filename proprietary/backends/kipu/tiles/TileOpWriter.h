#pragma once

#include "proprietary/backends/kipu/tiles/BufferPlanner.h"

namespace quiren::kipu {

// Lists what is done for the tiles of all fusions, each with what it waits for. Copies for a tile
// run while kernels still work on the one before. The fusions' tiles learn where they lie.
std::vector<std::unique_ptr<TileOp>> EmitTileJobOps(const TileContext& context, MemCtrl& memory,
                                                    const BufferPlanner& buffers,
                                                    std::vector<OpFusionConfig>& fusions);

}  // namespace quiren::kipu
