#pragma once

#include "proprietary/backends/kipu/TileOps.h"

namespace quiren::kipu {

// Returns the tile operations `ops` without needless copies. Some copies should bring a whole
// tensor from DRAM to memory on the chip. If the chip's memory was full, such a copy goes from DRAM
// to DRAM. It is needless if the tensor has the same layout in both places.
//
// Tile operations that would have read the copy now read the original tensor, and wait for what the
// copy would have waited for.
std::vector<TileOp*> RemoveNeedlessCopies(const std::vector<std::unique_ptr<TileOp>>& ops,
                                          MemoryController& memory);

}  // namespace quiren::kipu
