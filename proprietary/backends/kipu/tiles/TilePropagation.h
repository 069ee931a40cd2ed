#pragma once

#include "proprietary/backends/kipu/tiles/TileContext.h"

namespace quiren::kipu {

// Finds the inputs and outputs of a fusion, and which of its operations read and write them. Only
// `fusion.ops` has to be set.
void ComputeFusionIO(const TileContext& context, OpFusionConfig& fusion);

// Fills `fusion.tileJobs`. `fusion.atResult`, the result of automatic tiling, has the tiles into
// which the fusion's inputs are cut. This function follows them through the operations, to find out
// which part of each tensor every operation reads and writes. Returns false and logs the reason if
// an operation gives an invalid answer about its tiles or buffers, or if it has no job in any tile.
bool PropagateTiles(const TileContext& context, OpFusionConfig& fusion);

// Builds a fusion of a single operation that isn't cut: it has one tile, with all of each tensor.
// Returns false and logs the reason if PropagateTiles() fails for this operation.
bool BuildSingleOpFusion(const TileContext& context, uint32_t op, OpFusionConfig& fusion);

// Returns whether the first input of an operation can have a border.
bool HasPadding(const OpTilingInfo& op);
// Sets the border of a tile of the first input. Only tiles at the edge of the tensor have one.
void SetInputPadding(const OpTilingInfo& op, Extents fullShape, TensorTile& tile);

// Asks operation `op` which extents the buffers of its inputs must have, for it to read these
// tiles. Returns std::nullopt and logs the reason if the operation's answer is invalid, for example
// if it lacks a dimension.
std::optional<std::vector<Shape>> GetInputPitches(const TileContext& context, uint32_t op,
                                                  const std::vector<TensorTile>& inputs);
// Returns a region for each output of operation `op`: the part that `op` can compute from `inputs`,
// the tiles of its inputs. Returns std::nullopt and logs the reason if `op` gives an invalid
// answer, for example a region that lies outside of its output.
std::optional<std::vector<TileRegion>> GetOutputRegions(const TileContext& context, uint32_t op,
                                                        const std::vector<TensorTile>& inputs);

// Returns whether the operation computes anything in this tile. A tile can have too few rows for a
// sliding window.
bool HasResults(const TileJob& job);

// Returns where the tile's first element lies in the tile's buffer: behind the border and the rows
// that were kept from the tile before.
TileExtents GetTileOffsetInBuffer(const TensorTile& tile);

}  // namespace quiren::kipu
