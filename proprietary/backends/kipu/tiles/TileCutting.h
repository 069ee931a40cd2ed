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

// Returns whether all operations of a fusion can read their inputs as these are cut. Operations
// that read the same tile of a tensor share its buffer, so they must also expect the data at the
// same position there. The same holds if all tiles read the whole tensor.
bool FitsReaders(const TileContext& context, const OpFusionConfig& fusion);

}  // namespace quiren::kipu
