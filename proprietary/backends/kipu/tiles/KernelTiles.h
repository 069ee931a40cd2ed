#pragma once

#include "proprietary/backends/kipu/tiles/TileJobs.h"

namespace quiren::kipu {

// What an operation is told of a kernel. `tiles` may have those of another one: their memory is
// used again.
void DescribeTiles(const NetworkInfo& network, const KernelOp& kernel, KernelTiles& tiles);

// What lies in the tile's buffer, with border and rows of the tile before; and the buffer's
// extents.
TileExtents GetBufferShape(const TensorTile& tile);
Extents GetPitch(const NetworkInfo& network, const TensorTile& tile);

}  // namespace quiren::kipu
