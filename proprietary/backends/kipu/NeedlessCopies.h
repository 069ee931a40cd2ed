#pragma once

#include "proprietary/backends/kipu/TileOps.h"

namespace quiren::kipu {

// Removes useless copies from the list. Some copies bring a whole tensor from DRAM to memory on the
// chip, where kernels read it faster. If the chip's memory was full, such a copy goes from DRAM to
// DRAM. It is useless if the tensor has the same layout in both places.
//
// Returns the remaining operations. They read the original tensor instead of the copy, and wait for
// what the copy waited for.
std::vector<TileOp*> RemoveNeedlessCopies(const std::vector<std::unique_ptr<TileOp>>& ops,
                                          MemoryController& memory);

}  // namespace quiren::kipu
