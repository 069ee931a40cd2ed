#pragma once

#include "proprietary/backends/kipu/tiles/TileContext.h"

namespace quiren::kipu {

// Writes down what the operations read and write in each tile, for developers to look at, to
// change, and to give to the next compilation. Nothing happens when the file can't be opened.
void WriteTileJobs(const std::string& path, const NetworkInfo& network,
                   const std::vector<OpFusionConfig>& fusions);

// Reads it back: one fusion for each group. False, and the reason in the log, when it doesn't fit
// the network.
bool BuildByConfig(const TileContext& context, const std::string& path,
                   const std::vector<std::vector<uint32_t>>& groups,
                   std::vector<OpFusionConfig>& fusions);

}  // namespace quiren::kipu
