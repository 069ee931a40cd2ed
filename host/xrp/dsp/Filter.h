// Reads the filters of convolutions. Each of the DSP's programs for convolutions has its own layout
// for them.
#pragma once

#include <cstdint>
#include <vector>

#include "host/xrp/dsp/Operation.h"

namespace quiren::host::xrp {

// The order in which a filter holds its weights, from the slowest index to the fastest. A tile has
// as many outputs as the DSP computes at a time.
enum class FilterLayout {
  kPlain,         // [output][row][column][input]
  kByInput,       // [output][input][row][column]
  kTiles,         // [tile][row][column][input][output], padded to a multiple of 64 outputs
  kDenseTiles,    // the same without padding
  kTilesByInput,  // [tile][input][column][row][output], padded to a whole tile
  // [64 outputs of a tile][half][row][column and input][output]. In each row, the first half has
  // the weights 0, 1, 4, 5, 8, 9 and so on, and the second half has the others.
  kHalves,
  // [tile][output][row][column][input], with rows and columns in reverse order. Each tile ends with
  // a table.
  kReversed,
};

struct FilterShape {
  FilterLayout layout;
  uint32_t outputs = 1, height = 1, width = 1;
  uint32_t inputs = 1;     // channels that each output reads
  uint32_t groups = 1;     // of outputs, for a grouped convolution; each begins with a new tile
  uint32_t tile = 1;       // outputs of a tile
  uint32_t tableRows = 0;  // for kReversed
  bool isDepthwise = false;
};

struct Filter {
  std::vector<uint8_t> weights;  // [output][row][column][input], depthwise [row][column][output]
  std::vector<int32_t> table;    // [row][output], for kReversed
};

// Returns the filter whose bytes are `stored`. Fails if these are too few.
Filter ReadFilter(const FilterShape& shape, std::span<const uint8_t> stored);

}  // namespace quiren::host::xrp
