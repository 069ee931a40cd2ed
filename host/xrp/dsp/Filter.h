// Filters lie in memory as the convolution that reads them likes it best.
#pragma once

#include <cstdint>
#include <vector>

#include "host/xrp/dsp/Operation.h"

namespace quiren::host::xrp {

enum class FilterLayout {
  kPlain,         // [output][row][column][input]
  kByInput,       // [output][input][row][column]
  kTiles,         // [tile][row][column][input][output], filled up to a multiple of 64 outputs
  kDenseTiles,    // the same, not filled up
  kTilesByInput,  // [tile][input][column][row][output], filled up to a whole tile
  kHalves,  // [64 outputs of a tile][half][row][column, input][output]: two of the row's places
            // belong to the one half, the next two to the other
  kTurned,  // [tile][output][row][column][input], both from the last one on, then a table
};

struct FilterShape {
  FilterLayout layout;
  uint32_t outputs = 1, height = 1, width = 1, inputs = 1;  // inputs of one output
  uint32_t groups = 1;                                      // of outputs; no tile has some of two
  uint32_t tile = 1;                                        // outputs
  uint32_t tableRows = 0;
  bool isDepthwise = false;
};

struct Filter {
  std::vector<uint8_t> weights;  // [output][row][column][input], depthwise [row][column][output]
  std::vector<int32_t> table;    // [row][output], with kTurned
};

Filter ReadFilter(const FilterShape& shape, std::span<const uint8_t> stored);

}  // namespace quiren::host::xrp
