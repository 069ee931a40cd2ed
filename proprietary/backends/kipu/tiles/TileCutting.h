#pragma once

#include "proprietary/backends/kipu/tiles/TileContext.h"

namespace quiren::kipu {

// Returns how many tiles of the extents `tileShape` it takes to cover a tensor in each dimension.
// The last tile may be smaller.
std::vector<uint32_t> ComputeVecTileNum(Extents fullShape, Extents tileShape);

enum class CutResult {
  kDone,
  kUnfit,   // the fusion can't be cut like this, but the compilation can go on
  kBroken,  // an operation returned an impossible result, for example, so the compilation fails
};

// Cuts the inputs `fusion.atResult.tileInputs` into tiles of the sizes in `fusion.atTileShapes`.
// Then finds out what each operation reads and writes in each tile, and which buffers that takes.
// Call ComputeFusionIO() for `fusion` before. To try another size, start with a new `fusion`.
CutResult BuildFusionConfig(const TileContext& context, OpFusionConfig& fusion);

// Returns whether all operations of a fusion can work with the tiles of their inputs. If several
// operations read a tensor from the same buffer, they must also expect the same part of the tensor,
// at the same position in the buffer.
bool FitsReaders(const TileContext& context, const OpFusionConfig& fusion);

}  // namespace quiren::kipu
