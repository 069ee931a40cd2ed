#pragma once

#include "proprietary/backends/kipu/TileOps.h"

namespace quiren::kipu {

// Some copies bring a whole tensor near to the kernels. One that found no room on the chip just
// makes a second tensor in ordinary memory: it can go, when kernels find the first one as they
// expect it. Answers what is left, which waits for what the copies have waited for.
std::vector<TileOp*> RemoveNeedlessCopies(const std::vector<std::unique_ptr<TileOp>>& ops,
                                          MemoryController& memory);

}  // namespace quiren::kipu
