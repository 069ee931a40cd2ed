#pragma once

#include "proprietary/backends/zuna/v1/ci/TileEncodeConfig.h"
#include "proprietary/backends/zuna/v1/ci/TileLayerInfo.h"
#include "proprietary/backends/zuna/v1/tiling/TileTraffic.h"
#include "proprietary/backends/zuna/v1/tiling/TilingApi.h"

// The search for tiles itself. Ask Tiling.h, which remembers what it found.

namespace quiren::zuna::V1_X::tile {

// What tiles depend on beside the command itself.
struct TilingSettings {
  compiler::TargetId::Kind target;
  ClockRates rates;
  uint8_t mode = 3;  // the higher, the longer it looks for good tiles: 1 to 3

  bool operator==(const TilingSettings&) const = default;
};

// One command, or two of which the first hands each tile to the second on the chip.
using CommandGroup = llvm::SmallVector<TileLayerInfo, 1>;

enum class SearchStyle {
  Quick,     // leaves out tiles that are too large like another one
  Thorough,  // looks at each, and finds the same: a test compares both
};

// Whether there are tiles that fit.
bool HasTiles(const TilingSettings& settings, const CommandGroup& commands,
              const TilingQuery& query, SearchStyle style = SearchStyle::Quick);
// The best tiles of each command; nothing when none fit.
std::vector<TilingResult> SearchTiles(const TilingSettings& settings, const CommandGroup& commands,
                                      SearchStyle style = SearchStyle::Quick);

}  // namespace quiren::zuna::V1_X::tile
