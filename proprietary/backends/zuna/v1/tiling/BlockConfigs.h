#pragma once

#include "proprietary/backends/zuna/v1/ci/TileEncodeConfig.h"
#include "proprietary/backends/zuna/v1/ci/TileLayerInfo.h"

namespace quiren::zuna::V1_X::tile {

struct BlockRules {
  bool skipPitches = false;  // ignore how tensors lie in memory, which isn't decided yet
  bool isFused = false;      // the command is one of two fused ones
};

// Returns the shapes of blocks in which the engines can compute the command, in the order in which
// the tile search tries them.
llvm::SmallVector<Block, 11> GetValidBlockConfigs(compiler::TargetId::Kind target,
                                                  const TileLayerInfo& info, BlockRules rules);

}  // namespace quiren::zuna::V1_X::tile
