#pragma once

#include "proprietary/backends/kipu/tiles/TileContext.h"

namespace quiren::kipu {

// Decides how the kernels of a fusion reach each of its inputs and outputs: streamed, which means
// copied tile by tile; preloaded, which means copied as a whole; or where the tensor lies. Also
// finds out how large the buffers for tiles have to be. Writes the results to `fusion`, under "What
// the tiles need of memory".
void CollectFusionBuffers(const TileContext& context, OpFusionConfig& fusion);

}  // namespace quiren::kipu
