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

// What one operation answers when it is asked about tiles. Those that follow each other are mostly
// alike, and the same question has the same answer: for pitches, the last one is kept. These answer
// null, and leave the reason in the log, when the operation has no answer, or an impossible one.
class TileAnswers {
 public:
  TileAnswers(const TileContext& context, uint32_t op) : context_(context), op_(op) {}

  // The extents that it wants the buffers of these tiles to have.
  const std::vector<Shape>* GetInputPitches(const std::vector<TensorTile>& inputs);
  const std::vector<Shape>* GetOutputPitches(const std::vector<TensorTile>& outputs);
  // What it makes of these inputs. Stays until the next time.
  const std::vector<TileRegion>* GetOutputRegions(const std::vector<TensorTile>& inputs);

 private:
  struct Pitches {
    std::vector<Shape> question;
    std::optional<std::vector<Shape>> answer;
  };
  template <class Ask>
  const std::vector<Shape>* GetPitches(const std::vector<TensorTile>& tiles, int64_t shift,
                                       Pitches& last, const Ask& ask);

  const TileContext& context_;
  const uint32_t op_;
  std::vector<Shape> shapes_;  // of the question
  Pitches inputs_, outputs_;
  std::vector<TileRegion> inputRegions_, outputRegions_;
};

// A tile may have too few rows for any.
bool HasResults(const TileJob& job);

// Where, in its buffer, the element at `tileOffset` lies.
TileExtents GetTilePlace(const TensorTile& tile);

}  // namespace quiren::kipu
