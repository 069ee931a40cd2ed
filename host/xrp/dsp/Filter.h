// Reads the filters of 8-bit convolutions. The DSP has several programs for these, which take
// filters in different layouts.
#pragma once

#include <cstdint>
#include <vector>

#include "host/xrp/dsp/Operation.h"

namespace quiren::host::xrp {

// The order in which the weights of a filter are stored: [output][input] means that all weights of
// the first output come first. An output is a channel of the result. A tile consists of the outputs
// that the DSP computes together.
enum class FilterLayout {
  kPlain,         // [output][row][column][input]
  kByInput,       // [output][input][row][column]
  kTiles,         // [tile][row][column][input][output], tiles padded to a multiple of 64 outputs
  kDenseTiles,    // [tile][row][column][input][output]
  kTilesByInput,  // [tile][input][column][row][output], padded to a whole tile
  // [tile][part][half][row][column and input][output], with padding. A part has up to 64 outputs of
  // the tile. Each row of the filter is split between two halves. For example, if an output has 8
  // weights in a row, the first half has the weights 0, 1, 4 and 5, and the second half has 2, 3, 6
  // and 7.
  kTwoHalves,
  // [tile][output][row][column][input], with the last row and the last column first. Behind each
  // tile and its padding lie numbers that are added to the biases of its outputs: see
  // Filter::table.
  kReversed,
};

struct FilterShape {
  FilterLayout layout;
  uint32_t outputs = 1, height = 1, width = 1;
  uint32_t inputs = 1;     // the number of channels that each output reads
  uint32_t groups = 1;     // of a grouped convolution; each group begins with a new tile
  uint32_t tile = 1;       // how many outputs a tile has at most
  uint32_t tableRows = 0;  // the number of phases in Filter::table
  bool isDepthwise = false;
};

struct Filter {
  // [output][row][column][input], or [row][column][output] for a depthwise convolution.
  std::vector<uint8_t> weights;
  // Numbers that are added to the biases: [phase][output], see ConvolveTransposed. Only
  // FilterLayout::kReversed has them.
  std::vector<int32_t> table;
};

// Returns the filter that is stored in these bytes. Throws a Failure if there aren't enough of
// them, if an extent is 0, or if the groups can't have equally many outputs.
Filter ReadFilter(const FilterShape& shape, std::span<const uint8_t> stored);

}  // namespace quiren::host::xrp
