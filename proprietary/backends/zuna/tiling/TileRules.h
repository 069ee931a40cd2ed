#pragma once

#include "proprietary/backends/zuna/ci/TileEncodeConfig.h"
#include "proprietary/backends/zuna/ci/TileLayerInfo.h"

// What the engines ask of tiles, whatever the size of the buffers.

namespace quiren::zuna::V1_X::tile {

struct TileVerdict {
  bool isValid = true;
  // Along which axes the tile should get another size. None may be at fault.
  bool failsW = false, failsH = false, failsC = false;

  TileVerdict& operator|=(const TileVerdict& other) {
    isValid &= other.isValid;
    failsW |= other.failsW;
    failsH |= other.failsH;
    failsC |= other.failsC;
    return *this;
  }
};
TileVerdict CheckTileRules(const Generation& generation, const TileLayerInfo& info,
                           const TileEncodeConfig& config);

// The place of a command among those that share their tiles.
enum class CommandRole { Single, Producer, Consumer };
BlkWalkerMode ChooseWalkerMode(const Generation& generation, const TileLayerInfo& info,
                               const TileEncodeConfig& config, CommandRole role);

}  // namespace quiren::zuna::V1_X::tile
