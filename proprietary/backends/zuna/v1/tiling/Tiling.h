#pragma once

#include "proprietary/backends/zuna/v1/tiling/TileSearch.h"

// One answer for whoever wants the tiles of commands, and for whoever asks whether there are any.
// Answers are remembered for the whole process. Everybody may ask, from any thread.

namespace quiren::zuna::V1_X::tile {

TilingSettings GetTilingSettings(compiler::TargetId::Kind target, const CompilerOptions& options);

// Whether there are tiles that fit.
bool CanTile(const TilingSettings& settings, const CommandGroup& commands,
             const TilingQuery& query = {.skipPitches = false});
// The best tiles of each command; nothing when none fit.
std::vector<TilingResult> FindTiles(const TilingSettings& settings, const CommandGroup& commands);

}  // namespace quiren::zuna::V1_X::tile
