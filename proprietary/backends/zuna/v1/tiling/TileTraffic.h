#pragma once

#include "proprietary/backends/zuna/LayerTraits.h"
#include "proprietary/backends/zuna/v1/ci/TileEncodeConfig.h"
#include "proprietary/backends/zuna/v1/ci/TileLayerInfo.h"

// Estimates of how much a command reads, and of how long it takes.

namespace quiren::zuna::V1_X::tile {

// Estimates how many bytes of input and of weights a command reads. This serves to compare tiles of
// different sizes, and different orders of the tiles. In the result, `outerInput` and `outerWeight`
// are for orders whose outermost loop goes over the channels. In such an order, a convolution can
// read its input several times. `innerInput` and `innerWeight` are for all other orders, in which a
// convolution can read its weights several times.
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
