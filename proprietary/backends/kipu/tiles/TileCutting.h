#pragma once

#include "proprietary/backends/kipu/tiles/TileContext.h"

namespace quiren::kipu {

// Ceilings: how many tiles a tensor has in each dimension.
std::vector<uint32_t> ComputeVecTileNum(Extents fullShape, Extents tileShape);

enum class CutResult {
  kDone,
  kUnfit,   // can't be cut like this; perhaps in another way
  kBroken,  // an operation gave an impossible answer
};

// Cuts the tensors of `atResult.tileInputs` into tiles like those of `atTileShapes`, finds out what
// the fusion does in each tile, and what it needs for that. `fusion` has nothing but these, its
// operations, inputs and outputs.
CutResult BuildFusionConfig(const TileContext& context, OpFusionConfig& fusion);

// Whether the tiles are as those who read them want them to be, and lie at one place of a buffer:
// in the same tile, and a whole tensor in all tiles.
bool FitsReaders(const TileContext& context, const OpFusionConfig& fusion);

}  // namespace quiren::kipu
