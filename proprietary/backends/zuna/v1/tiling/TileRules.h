#pragma once

#include "proprietary/backends/zuna/v1/ci/TileEncodeConfig.h"
#include "proprietary/backends/zuna/v1/ci/TileLayerInfo.h"

// The rules that the engines have for tiles, apart from the size of the buffers.

namespace quiren::zuna::V1_X::tile {

// Returns whether the tiles comply with the rules of the engines. Doesn't check whether they fit
// the buffers. If a rule is broken, the verdict can name axes along which the tiles should get
// another size.
TileVerdict CheckTileRules(compiler::TargetId::Kind target, const TileLayerInfo& info,
                           const TileEncodeConfig& config);

// Whether a command is fused, and with which of its neighbours: a Producer hands its tiles to the
// next command, the Consumer.
enum class CommandRole { Single, Producer, Consumer };

// Returns an order in which the engines can walk over the blocks of a tile.
BlkWalkerMode ChooseWalkerMode(compiler::TargetId::Kind target, const TileLayerInfo& info,
                               const TileEncodeConfig& config, CommandRole role);

}  // namespace quiren::zuna::V1_X::tile
