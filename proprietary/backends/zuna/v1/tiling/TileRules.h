#pragma once

#include "proprietary/backends/zuna/v1/ci/TileEncodeConfig.h"
#include "proprietary/backends/zuna/v1/ci/TileLayerInfo.h"

// The rules that the engines have for tiles, apart from the size of the buffers.

namespace quiren::zuna::V1_X::tile {

// Returns whether the command can have these tiles. If not, the verdict can name axes along which
// the tiles should get another size.
TileVerdict CheckTileRules(compiler::TargetId::Kind target, const TileLayerInfo& info,
                           const TileEncodeConfig& config);

// Whether a command is fused, and with which of its neighbours: a Producer hands its tiles to the
// next command, the Consumer.
enum class CommandRole { Single, Producer, Consumer };

// Returns the order in which the engines have to walk over the blocks of a tile.
BlkWalkerMode ChooseWalkerMode(compiler::TargetId::Kind target, const TileLayerInfo& info,
                               const TileEncodeConfig& config, CommandRole role);

}  // namespace quiren::zuna::V1_X::tile
