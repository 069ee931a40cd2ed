#pragma once

#include "proprietary/backends/kipu/TileOps.h"

namespace quiren::kipu {

// Returns the tile operations `ops` without needless copies. Some copies should bring a whole
// tensor to memory on the chip, but go to DRAM, for example because the chip's memory was full.
// Such a copy is needless if the tensor has the same layout in both places.
//
// Tile operations that would have read the copy now read the original tensor, and wait for what the
// copy would have waited for.
std::vector<TileOp*> RemoveNeedlessCopies(const std::vector<std::unique_ptr<TileOp>>& ops,
                                          MemoryController& memory);

}  // namespace quiren::kipu
