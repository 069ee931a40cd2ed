#pragma once

#include "proprietary/backends/zuna/v3/tiling/TileContext.h"

// From the tiles of the last step's output back to what each step makes and reads.

namespace quiren::zuna::V3_0 {

// Which sides of the last step's output can be cut.
struct TilingFlags {
  bool w = true, h = true, c = true;
};
TilingFlags GetTilingFlags(const TileContext& context, ConvWeightMode weightMode);

// For each step, what its tiles take over from the one before. With `keepsHistory` that is all that
// neighbouring windows share. Without it every step but the first computes or reads it anew.
llvm::SmallVector<RBHistoryType, 4> GetHistories(const TileContext& context);

// The last step's tiles, of which the first one has this size. Nothing when it can't be cut so.
std::optional<TileCfg> MakeTileCfg(const TileCtx& step, const TileSize& first,
                                   const TilingFlags& flags, const RBHistoryType& history);
// Fills the context's configurations from the last one, which is there, to the first. False when
// one of the steps can't be cut so.
bool DeriveTileCfgs(TileContext& context, llvm::ArrayRef<RBHistoryType> histories);
// Whether the outer tiles read more than padding, and the last one a whole window.
bool IsTileCfgRealisable(const TileCtx& step, const TileCfg& cfg);

// Finds how much each step reads from memory, and stores the order of tiles that reads the least.
void ChooseWalkMode(TileContext& context);

}  // namespace quiren::zuna::V3_0
