#pragma once

#include "proprietary/backends/zuna/LayerTraits.h"
#include "proprietary/backends/zuna/v1/ci/TileEncodeConfig.h"
#include "proprietary/backends/zuna/v1/ci/TileLayerInfo.h"

// Estimates of how much a command reads, and of how long it takes.

namespace quiren::zuna::V1_X::tile {

// Estimates how much the command reads, to compare tiles and their orders: the bytes that a single
// tile reads, multiplied by factors for what the tiles of a convolution read again. The result has
// different numbers for an outer and for an inner loop over the tiles along the channels.
WalkTransferSizes ScaleSizesByTileOverlap(const TileLayerInfo& info,
                                          const TileEncodeConfig& config);

// Whether the command's input and output lie in memory on the chip.
struct Placement {
  bool inputOnChip = false;
  bool outputOnChip = false;
};
struct ClockRates {
  uint32_t bandwidth = 1;  // MB/s, to ordinary memory
  uint32_t frequency = 1;  // MHz

  bool operator==(const ClockRates&) const = default;
};
// Returns how many cycles a command with a Conv2DLayer takes, or 0xFFFFFFFF if the estimate doesn't
// know its element type or these tiles.
uint32_t EstimateTilingCycles(const TileLayerInfo& info, const TileEncodeConfig& config,
                              Placement placement, ClockRates rates);

}  // namespace quiren::zuna::V1_X::tile
