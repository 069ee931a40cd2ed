#pragma once

#include "proprietary/backends/zuna/v1/tiling/TileSearch.h"

// Finds the tiles of commands. The latest answers are remembered, since the compiler asks about the
// same commands many times. All functions can be called from several threads at once.

namespace quiren::zuna::V1_X::tile {

TilingSettings GetTilingSettings(compiler::TargetId::Kind target, const CompilerOptions& options);

// Returns whether the commands can be cut into tiles whose data fits the accelerator's buffers.
bool CanTile(const TilingSettings& settings, const CommandGroup& commands,
             const TilingQuery& query = {.skipPitches = false});
// Returns the best tiles of each command, or an empty vector if there are none.
std::vector<TilingResult> FindTiles(const TilingSettings& settings, const CommandGroup& commands);

}  // namespace quiren::zuna::V1_X::tile
