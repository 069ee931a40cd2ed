#pragma once

#include "proprietary/backends/kipu/tiles/TileContext.h"

namespace quiren::kipu {

// What a fusion reads and writes, from its `ops`.
void ComputeFusionIO(const TileContext& context, OpFusionConfig& fusion);

// From the regions of the inputs that are cut to those of all tensors, tile by tile. False, and the
// reason in the log, when an operation gives an impossible answer.
bool PropagateTiles(const TileContext& context, OpFusionConfig& fusion);

// A single operation with its whole tensors.
bool BuildSingleOpFusion(const TileContext& context, uint32_t op, OpFusionConfig& fusion);

// Whether there is something around the data of an operation's first input; and what, once the
// tile's place in the tensor is known.
bool HasPadding(const OpTilingInfo& op);
void SetInputPadding(const OpTilingInfo& op, Extents fullShape, TensorTile& tile);

// The extents that the operation wants the buffers of these tiles to have. Nothing, and the reason
// in the log, when it has no answer.
std::optional<std::vector<Shape>> GetInputPitches(const TileContext& context, uint32_t op,
                                                  const std::vector<TensorTile>& inputs);
// What the operation makes of these inputs. Nothing, and the reason in the log, when it can't be.
std::optional<std::vector<TileRegion>> GetOutputRegions(const TileContext& context, uint32_t op,
                                                        const std::vector<TensorTile>& inputs);

// A tile may have too few rows for any.
bool HasResults(const TileJob& job);

// Where, in its buffer, the element at `tileOffset` lies.
TileExtents GetTilePlace(const TensorTile& tile);

}  // namespace quiren::kipu
