#pragma once

#include "proprietary/backends/kipu/tiles/TileContext.h"

namespace quiren::kipu {

// Writes a table of what each operation reads and writes in each tile. Developers can change the
// file and let the next compilation use it. Does nothing if the file can't be opened.
void WriteTileJobs(const std::string& path, const NetworkInfo& network,
                   const std::vector<OpFusionConfig>& fusions);

// Reads a table like that of WriteTileJobs, which tells what each operation reads and writes in
// each tile. This replaces the automatic search for tiles. `fusions` gets one fusion for each
// group. Returns false if the table can't be read or doesn't fit the network.
bool BuildByConfig(const TileContext& context, const std::string& path,
                   const std::vector<std::vector<uint32_t>>& groups,
                   std::vector<OpFusionConfig>& fusions);

}  // namespace quiren::kipu
