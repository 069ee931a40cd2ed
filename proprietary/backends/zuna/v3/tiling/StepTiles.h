#pragma once

#include "proprietary/backends/zuna/v3/tiling/TileContext.h"

// Several steps can be computed together, tile by tile. The tiles are parts of the last step's
// output. The functions here find out which part of its own output each earlier step must compute
// for such a tile, and which part of its input it reads.

namespace quiren::zuna::V3_0 {

// Whether the output of the last step can be cut into tiles along each axis.
struct TilingFlags {
  bool w = true, h = true, c = true;
};
TilingFlags GetTilingFlags(const TileContext& context, ConvWeightMode weightMode);

// Returns the history of each step: how many rows and columns of its input a tile gets from the
// previous tile. Without the option `keepsHistory`, no step has a history. The first step never has
// one, because it reads its input from memory.
llvm::SmallVector<RBHistoryType, 4> GetHistories(const TileContext& context);

// Returns the tiles of the last step if the first tile of its output has the size `first`, or
// std::nullopt if the step can't be computed in such tiles.
std::optional<TileCfg> MakeTileCfg(const TileCtx& step, const TileSize& first,
                                   const TilingFlags& flags, const RBHistoryType& history);
// Sets the tiles of all other steps, in `context.cfgs`. They follow from those of the last step,
// which must already be set. Returns false if one of the steps can't be computed in its tiles.
bool DeriveTileCfgs(TileContext& context, llvm::ArrayRef<RBHistoryType> histories);
// Returns whether these tiles suit the history, the window and the padding of a step. Each tile
// must be larger than its history. For most layers with a window, only the first tile may begin
// with padding, only the last one may end with it, and the last one must contain a whole window.
bool IsTileCfgRealisable(const TileCtx& step, const TileCfg& cfg);

// Estimates how many bytes each step reads from memory, for both orders of its tiles, and writes
// the numbers to `context.cfgs`.
void ComputeTraffic(TileContext& context);
// Sets the order in which all steps together read the least, if they support it. Call
// ComputeTraffic before.
void ChooseWalkMode(TileContext& context);

}  // namespace quiren::zuna::V3_0
