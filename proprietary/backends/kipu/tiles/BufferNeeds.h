#pragma once

#include "proprietary/backends/kipu/tiles/TileContext.h"

namespace quiren::kipu {

// Decides how the kernels of a fusion (a group of layers that run together, tile by tile) should
// get at each of its inputs and outputs: streamed, which means copied tile by tile; preloaded,
// which means copied as a whole; or in the tensor's own memory. Also finds out how large the
// buffers for tiles have to be. Writes the results to `pingPitches`, `pongPitches`, `preloadSizes`
// and the other fields of `fusion` that say what its tiles need of memory.
void CollectFusionBuffers(const TileContext& context, OpFusionConfig& fusion);

}  // namespace quiren::kipu
