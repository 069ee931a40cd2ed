#pragma once

#include "proprietary/backends/zuna/LayerTraits.h"
#include "proprietary/backends/zuna/v1/ci/TileEncodeConfig.h"
#include "proprietary/backends/zuna/v1/ci/TileLayerInfo.h"

// What the tiles of a command move, and how long it takes.

namespace quiren::zuna::V1_X::tile {

// Bytes that all tiles of the command read, in both nestings of the loops. Tiles of a convolution
// overlap.
WalkTransferSizes ScaleSizesByTileOverlap(const TileLayerInfo& info,
                                          const TileEncodeConfig& config);

struct Placement {
  bool inputOnChip = false;
  bool outputOnChip = false;
};
struct ClockRates {
  uint32_t bandwidth = 1;  // MB/s, to ordinary memory
  uint32_t frequency = 1;  // MHz

  bool operator==(const ClockRates&) const = default;
};
// Cycles that a command with a Conv2DLayer takes; 0xFFFFFFFF for a record that nobody can walk.
uint32_t EstimateTilingCycles(const TileLayerInfo& info, const TileEncodeConfig& config,
                              Placement placement, ClockRates rates);

}  // namespace quiren::zuna::V1_X::tile
