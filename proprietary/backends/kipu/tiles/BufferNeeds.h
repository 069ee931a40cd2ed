#pragma once

#include "proprietary/backends/kipu/tiles/TileContext.h"

namespace quiren::kipu {

// Decides which tensors move tile by tile, which are brought in whole, and which stay where they
// are; and how large the buffers for them have to be.
void CollectFusionBuffers(const TileContext& context, OpFusionConfig& fusion);

}  // namespace quiren::kipu
