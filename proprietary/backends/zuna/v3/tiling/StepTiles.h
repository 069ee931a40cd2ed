#pragma once

#include "proprietary/backends/zuna/v3/tiling/TileContext.h"

// Several steps are computed together in tiles of the last step's output. The functions here find
// out what each step must make and read for these tiles, from the last step back to the first.

namespace quiren::zuna::V3_0 {

// Along which axes the output of the last step can be cut into tiles.
struct TilingFlags {
  bool w = true, h = true, c = true;
};
TilingFlags GetTilingFlags(const TileContext& context, ConvWeightMode weightMode);

// Returns the history of each step, see RBHistoryType. With `keepsHistory`, tiles take over all
// rows and columns that neighbouring windows share, where the engine can do that. Otherwise the
// step before computes them again. The first step has no history, and always reads them again.
llvm::SmallVector<RBHistoryType, 4> GetHistories(const TileContext& context);

// Returns the tiles of the last step if the first tile of its output has the size `first`, or
// std::nullopt if the step can't be cut like that.
std::optional<TileCfg> MakeTileCfg(const TileCtx& step, const TileSize& first,
                                   const TilingFlags& flags, const RBHistoryType& history);
// Sets `context.cfgs` of all steps but the last, whose tiles must be there. Returns false if one of
// the steps can't be cut like that.
bool DeriveTileCfgs(TileContext& context, llvm::ArrayRef<RBHistoryType> histories);
// Returns whether the engines can compute these tiles. Each must be larger than its history. For
// most layers with a window, only the first tile may begin with padding and only the last one may
// end with it, and the last one must have a whole window.
bool IsTileCfgRealisable(const TileCtx& step, const TileCfg& cfg);

// Computes how much each step reads from memory, and sets the order of tiles in which that is the
// least, of those that all steps support.
void ChooseWalkMode(TileContext& context);

}  // namespace quiren::zuna::V3_0
