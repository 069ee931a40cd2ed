#pragma once

#include "compiler/CompilerOptions.h"
#include "compiler/graphite/CostModel.h"
#include "compiler/graphite/MemoryPlanner.h"
#include "proprietary/backends/zuna/ElementSize.h"

// Graphite, the planner, cuts a run of layers into tiles, and lets each tile go through all layers
// before the next one. To compare such plans, it asks the accelerator's cost model how long they
// take. This file holds what the cost models of all ZUNA generations have in common.

namespace quiren::zuna {

namespace graphite = compiler::graphite;

// Bytes and operations of one layer that is computed in tiles.
class TileCosts {
 public:
  explicit TileCosts(const graphite::TiledLayer& tiled);

  // Returns how many bytes the tiles of a tensor take in memory, if its elements are as large as
  // those of the layer's result. A tensor with fewer than four channels takes as much memory as one
  // with four. If `inUnits` is true, more than four channels are rounded up to a multiple of 16.
  uint64_t GetBytes(const graphite::TileSums& tiles, const qir::Shape& shape, bool inUnits) const;
  // Returns how many bytes the largest tile of the result takes.
  uint64_t GetLargestTile(bool inUnits) const;
  // Estimates how much work a convolution is for the accelerator, in multiplications. Tiles and
  // channels are rounded up to the blocks that the accelerator computes. Each tile counts as a
  // single image with all channels of the result, even if it has several images or fewer channels.
  // For a depthwise convolution, each multiplication counts as four.
  uint64_t EstimateConvolutionWork() const;
  // Returns the sum of height * width over all tiles of the result. The height of each tile is
  // rounded up to a multiple of 4, and the width to a multiple of 8. Each tile counts once, no
  // matter how many images and channels it has.
  uint64_t CountAlignedPositions() const;

  const qir::Layer& layer;
  const graphite::TileSums& result;
  const uint64_t tiles;        // how many tiles the result has
  const uint64_t elementSize;  // of the result, in bytes
  const uint32_t channels;     // of the result
  const DataClass dataClass;
};

// Returns how many nanoseconds it takes to move `bytes` with a bandwidth in MB/s, where 1 MB is
// 2^20 bytes. 0 counts as 1 MB/s.
uint64_t GetTransferTime(uint64_t bytes, uint32_t bandwidth);

// Returns how long a layer takes if its tiles are shared among the cores. `nanoseconds` is the time
// that one core needs for all of them.
uint64_t ShareTime(uint64_t nanoseconds, uint64_t tiles, uint32_t cores);

// Keeps account of which results stay in the chip's fast memory, L1 or L2, until they have been
// read. Callers first call Reset, and then go through the layers of a plan in order. For each
// layer, they call TryKeepResult before TryReadOperand: while the layer is computed, its result and
// its operands need room at the same time.
class ChipMemory {
 public:
  explicit ChipMemory(const CompilerOptions& options)
      : hasRoom(options.l1Size >= 1024 || options.l2Size >= 1024),
        planner_(options.l1Size, options.l2Size) {}

  void Reset(size_t numLayers);
  // Reserves memory for the largest tile of the result of layer number `layer`. Returns false if
  // there isn't enough, or if layers outside the plan read the result.
  bool TryKeepResult(size_t layer, const graphite::LayerWork& work);
  // Returns whether layer number `layer` finds this operand on the chip. Each call counts as one
  // reader of the operand, and the last reader frees its memory.
  bool TryReadOperand(size_t layer, const graphite::LayerWork::Operand& operand);

  const bool hasRoom;  // L1 or L2 has at least 1 KiB

 private:
  graphite::MemoryPlanner planner_;
  std::vector<std::optional<graphite::MemoryPlanner::Chunk>> chunks_;  // by layer
};

}  // namespace quiren::zuna
