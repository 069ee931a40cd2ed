#pragma once

#include "proprietary/backends/kipu/tiles/TileContext.h"

namespace quiren::kipu {

// Returns how many tiles a tensor has in each dimension. The last tile may be smaller.
std::vector<uint32_t> ComputeVecTileNum(Extents fullShape, Extents tileShape);

enum class CutResult {
  kDone,
  kUnfit,   // the fusion can't be cut into tiles of this size, but perhaps into others
  kBroken,  // an operation returned an impossible result, so the compilation fails
};

// Cuts the inputs `fusion.atResult.tileInputs` into tiles of the sizes in `fusion.atTileShapes`.
// Then finds out what each operation reads and writes in each tile, and which buffers that takes.
// Before the call, `fusion` must also have its operations, inputs and outputs.
CutResult BuildFusionConfig(const TileContext& context, OpFusionConfig& fusion);

// Whether all operations can read their inputs as these are cut. If several operations read the
// same tile, or if all tiles read the same whole tensor, they must also expect it at the same
// position of the same buffer.
bool FitsReaders(const TileContext& context, const OpFusionConfig& fusion);

}  // namespace quiren::kipu
