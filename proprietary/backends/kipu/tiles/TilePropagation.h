#pragma once

#include "proprietary/backends/kipu/tiles/TileContext.h"

namespace quiren::kipu {

// Finds the inputs and outputs of a fusion, and the operations that read and write them. Only
// `fusion.ops` has to be set.
void ComputeFusionIO(const TileContext& context, OpFusionConfig& fusion);

// Fills `fusion.tileJobs`: follows the tiles of the inputs through the operations, to find out
// which part of each tensor every operation reads and writes. Returns false and logs the reason if
// an operation returns an impossible result.
bool PropagateTiles(const TileContext& context, OpFusionConfig& fusion);

// Builds a fusion of a single operation that isn't cut: it has one tile, with all of each tensor.
// Returns false in the same case as PropagateTiles.
bool BuildSingleOpFusion(const TileContext& context, uint32_t op, OpFusionConfig& fusion);

// Whether the first input of an operation can have a border.
bool HasPadding(const OpTilingInfo& op);
// Sets the border of a tile of the first input. Only tiles at the edge of the tensor have one.
void SetInputPadding(const OpTilingInfo& op, Extents fullShape, TensorTile& tile);

// Asks the operation for the extents of the buffers of these tiles. Returns std::nullopt and logs
// the reason if the result is impossible.
std::optional<std::vector<Shape>> GetInputPitches(const TileContext& context, uint32_t op,
                                                  const std::vector<TensorTile>& inputs);
// Asks the operation which parts of its outputs follow from these tiles. Returns std::nullopt and
// logs the reason if the result is impossible.
std::optional<std::vector<TileRegion>> GetOutputRegions(const TileContext& context, uint32_t op,
                                                        const std::vector<TensorTile>& inputs);

// Whether the operation computes anything in this tile. A tile can have too few rows for a sliding
// window.
bool HasResults(const TileJob& job);

// Returns the position in the buffer of the tile's first element, behind the border and the rows
// that were kept.
TileExtents GetTileOffsetInBuffer(const TensorTile& tile);

}  // namespace quiren::kipu
