#pragma once

#include "proprietary/backends/zuna/v1/ci/TileEncodeConfig.h"
#include "proprietary/backends/zuna/v1/ci/TileLayerInfo.h"

namespace quiren::zuna::V1_X::tile {

struct BlockRules {
  bool skipPitches = false;  // for commands whose tensors have no place in memory yet
  bool isFused = false;      // the command is one of two that share their tiles
};

// The blocks that the engines can work in for this command, in the order in which they are tried.
llvm::SmallVector<Block, 11> GetValidBlockConfigs(compiler::TargetId::Kind target,
                                                  const TileLayerInfo& info, BlockRules rules);

}  // namespace quiren::zuna::V1_X::tile
