// Finds out into which tiles a batch cuts its tensors, and checks them. The accelerator computes a
// batch tile by tile, and its engines hand the tiles to each other. The simulator computes whole
// tensors, so its results don't show whether the tiles are right.
//
// Many names and comments here speak of engines, such as CBLD and HSFL. The enumeration Engine says
// what each of them does.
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
  Interleaving interleaving = {};  // how STE will write the tensor to memory

  Extents GetExtents() const { return {batches, rows.extent, columns.extent, channels.extent}; }
};
using TiledTensorPtr = std::shared_ptr<const TiledTensor>;

// A packet, and the tensors that its engine reads and writes. A member is nullptr if the engine has
// no such packet or tensor.
struct Step {
  const Packet* packet;
  // For CONV, the packet for CBLD that loads the input and the filter. For EWE, the packet for SBLD
  // that loads the second tensor.
  const Packet* loader = nullptr;
  TiledTensorPtr input = nullptr;  // the first tensor that the engine reads
  // For CONV, the tensor in the share buffer that is the input, or some channels of it. It is
  // nullptr if the whole input comes from memory.
  TiledTensorPtr buffered = nullptr;
  // The second tensor of an element-wise operation, before it is broadcast.
  TiledTensorPtr second = nullptr;
  // What the engine writes into the share buffer. For SBLD, this is its first tensor.
  TiledTensorPtr result = nullptr;
};

// Infers the tiles of all tensors in a batch: CFG_FLOW cuts the first tensor, and the operations
// tell what becomes of its tiles. Returns a step for each packet, in their order. `batch` must
// outlive the steps. Throws CommandError if
// - the tiles contradict each other or the operations,
// - a stored tensor isn't complete,
// - an engine needs parts of earlier tiles that weren't kept for it.
std::vector<Step> InferTiles(std::span<const Packet> batch);

}  // namespace quiren::host::zuna3
