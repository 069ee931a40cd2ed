// Follows how the commands of a batch cut tensors into tiles. The accelerator computes a batch tile
// by tile, and its engines hand the tiles to each other. The simulator computes whole tensors, so
// wrong tiles don't change its results. They are found here instead.
#pragma once

#include <memory>

#include "host/zuna3/FlowAxis.h"
#include "host/zuna3/Stages.h"

namespace quiren::host::zuna3 {

// A tensor and its tiles. There is a tile for each combination of a range of rows, one of columns
// and one of channels.
struct TiledTensor {
  Type type;
  uint32_t batches = 1;
  TiledAxis rows = {}, columns = {}, channels = {};
  Interleaving interleaving = {};  // how STE stores the tensor

  Extents GetExtents() const { return {batches, rows.extent, columns.extent, channels.extent}; }
};
using TiledTensorPtr = std::shared_ptr<const TiledTensor>;

// A packet, and the tensors that its engine reads and writes. Members that don't apply to the
// engine are nullptr.
struct Step {
  const Packet* packet;
  // For CONV, the packet for CBLD that loads the input and the filter. For EWE, the packet for SBLD
  // that loads the second tensor.
  const Packet* loader = nullptr;
  TiledTensorPtr input = nullptr;  // the first tensor that the engine reads
  // For CONV, the part of the input that comes from the share buffer, or nullptr if all of it comes
  // from memory.
  TiledTensorPtr buffered = nullptr;
  // The second tensor of an element-wise operation, before it is broadcast.
  TiledTensorPtr second = nullptr;
  // What the engine writes into the share buffer. For SBLD, this is its first tensor.
  TiledTensorPtr result = nullptr;
};

// Returns a step for each packet of a batch, in their order. Throws CommandError if the tiles
// contradict each other or the operations. `batch` must outlive the steps.
std::vector<Step> FollowTiles(std::span<const Packet> batch);

}  // namespace quiren::host::zuna3
