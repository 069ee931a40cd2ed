#pragma once

#include "proprietary/backends/zuna/v1/ci/TileEncodeConfig.h"
#include "proprietary/backends/zuna/v1/ci/TileLayerInfo.h"

// What the engines ask of tiles, whatever the size of the buffers.

namespace quiren::zuna::V1_X::tile {

TileVerdict CheckTileRules(compiler::TargetId::Kind target, const TileLayerInfo& info,
                           const TileEncodeConfig& config);

// The place of a command among those that share their tiles.
enum class CommandRole { Single, Producer, Consumer };
BlkWalkerMode ChooseWalkerMode(compiler::TargetId::Kind target, const TileLayerInfo& info,
                               const TileEncodeConfig& config, CommandRole role);

}  // namespace quiren::zuna::V1_X::tile
