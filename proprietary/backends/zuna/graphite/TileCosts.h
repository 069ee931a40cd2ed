#pragma once

#include "compiler/CompilerOptions.h"
#include "compiler/graphite/CostModel.h"
#include "compiler/graphite/MemoryPlanner.h"
#include "proprietary/backends/zuna/ElementSize.h"

// What the cost models of all generations have in common.

namespace quiren::zuna {

namespace graphite = compiler::graphite;

// Of one layer.
class TileCosts {
 public:
  explicit TileCosts(const graphite::TiledLayer& tiled);

  // Bytes of a tensor in memory. Up to four channels take four, more take multiples of 16 where
  // `inUnits`.
  uint64_t GetBytes(const graphite::TileSums& tiles, const qir::Shape& shape, bool inUnits) const;
  uint64_t GetLargestTile(bool inUnits) const;
  // Multiplications of a convolution, with those that the engine does in vain.
  uint64_t CountMultiplications() const;
  // Positions of the result, when each tile takes multiples of 4 rows and 8 columns.
  uint64_t CountAlignedPositions() const;

  const qir::Layer& layer;
  const graphite::TileSums& result;
  const uint64_t tiles, elementSize;
  const uint32_t channels;
  const DataClass dataClass;
};

// Nanoseconds; MB/s, where 0 counts as 1.
uint64_t GetTransferTime(uint64_t bytes, uint32_t bandwidth);

// How long the cores need when each takes its share of the tiles.
uint64_t ShareTime(uint64_t nanoseconds, uint64_t tiles, uint32_t cores);

// Where the results of a run's layers are while they are needed.
class ChipMemory {
 public:
  explicit ChipMemory(const CompilerOptions& options)
      : hasRoom(options.l1Size >= 1024 || options.l2Size >= 1024),
        planner_(options.l1Size, options.l2Size) {}

  void Reset(size_t numLayers);
  // Whether the result stays on the chip until its readers have had it.
  bool Keep(size_t layer, const graphite::LayerWork& work);
  // Whether this operand is there. Its reader is done with it.
  bool Take(size_t layer, const graphite::LayerWork::Operand& operand);

  const bool hasRoom;

 private:
  graphite::MemoryPlanner planner_;
  std::vector<std::optional<graphite::MemoryPlanner::Chunk>> chunks_;  // by layer
};

}  // namespace quiren::zuna
