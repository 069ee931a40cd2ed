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

// Cuts the last step into tiles, and returns them. The first tile of its output gets the size
// `first`. Returns std::nullopt if the step can't be computed in such tiles.
std::optional<TileCfg> MakeTileCfg(const TileCtx& step, const TileSize& first,
                                   const TilingFlags& flags, const RBHistoryType& history);
// Sets the tiles of all steps before the last one, in `context.cfgs`. The tiles of the last step,
// which must already be set, tell what the earlier steps must compute. Returns false if one of the
// steps can't be computed in its tiles.
bool DeriveTileCfgs(TileContext& context, llvm::ArrayRef<RBHistoryType> histories);
// Returns whether the tiles `cfg` suit a step. Each tile must read more rows and columns of the
// input than it gets from the previous tile. For most layers with a window, only the first tile may
// begin with padding, only the last one may end with it, and the last one must contain a whole
// window.
bool IsTileCfgRealisable(const TileCtx& step, const TileCfg& cfg);

// Estimates how many bytes each step reads from memory, for both orders of its tiles, and writes
// the numbers to `context.cfgs`.
void ComputeTraffic(TileContext& context);
// Chooses the order in which the tiles are computed, so that all steps together read little from
// memory. Call ComputeTraffic first.
void ChooseWalkMode(TileContext& context);

}  // namespace quiren::zuna::V3_0
