#pragma once

#include "proprietary/backends/zuna/v1/ci/TileEncodeConfig.h"
#include "proprietary/backends/zuna/v1/ci/TileLayerInfo.h"
#include "proprietary/backends/zuna/v1/tiling/TileTraffic.h"
#include "proprietary/backends/zuna/v1/tiling/TilingApi.h"

// The search for the tiles of a command. Other code calls the functions of Tiling.h, which remember
// the answers.

namespace quiren::zuna::V1_X::tile {

// The settings that decide which tiles a command gets.
struct TilingSettings {
  compiler::TargetId::Kind target;
  ClockRates rates;
  uint8_t mode = 3;  // 1 to 3: below 3, the search skips some large tiles

  bool operator==(const TilingSettings&) const = default;
};

// A single command, or two fused ones: the first hands each tile of its result to the second.
using CommandGroup = llvm::SmallVector<TileLayerInfo, 1>;

enum class SearchStyle {
  Quick,     // skips tiles that certainly don't fit or break a rule
  Thorough,  // tries each tile. Only a test uses this, to prove that Quick finds the same tiles
};

// Returns whether the commands can be cut into tiles whose data fits the accelerator's buffers.
bool HasTiles(const TilingSettings& settings, const CommandGroup& commands,
              const TilingQuery& query, SearchStyle style = SearchStyle::Quick);
// Returns the best tiles of each command, or an empty vector if there are none.
std::vector<TilingResult> SearchTiles(const TilingSettings& settings, const CommandGroup& commands,
                                      SearchStyle style = SearchStyle::Quick);

}  // namespace quiren::zuna::V1_X::tile
