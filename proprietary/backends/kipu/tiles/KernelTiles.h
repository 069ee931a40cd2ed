#pragma once

#include "proprietary/backends/kipu/tiles/TileJobs.h"

namespace quiren::kipu {

// Writes to `tiles` where a kernel finds the tiles that it reads and writes. The library that
// records the kernel needs this description. `tiles` may hold the description of another kernel; it
// is overwritten, which saves allocations.
void DescribeTiles(const NetworkInfo& network, const KernelOp& kernel, KernelTiles& tiles);

// Returns the extents of the data in the tile's buffer: the tile itself, the rows kept from the
// tile before, and the border.
TileExtents GetBufferShape(const TensorTile& tile);
// Returns the extents of the whole buffer, which can be larger than the data in it.
Extents GetPitch(const NetworkInfo& network, const TensorTile& tile);

}  // namespace quiren::kipu
