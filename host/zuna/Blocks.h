#pragma once

#include <vector>

#include "host/zuna/Command.h"

namespace quiren::host::zuna {

// The shape of a block. The accelerator computes a tile block by block, and every block has 512
// elements: for instance 8 columns x 4 rows x 16 channels.
struct Block {
  int64_t width, height, channels;
};

// Returns the shapes of the blocks into which the accelerator divides the tiles of a command, each
// shape once. `command` must not have a depthwise convolution or a fully connected layer: their
// blocks have other shapes.
std::vector<Block> GetBlockShapes(const Command& command);

// Returns a / b, rounded up. `a` must not be negative.
inline int64_t DivideUp(int64_t a, int64_t b) { return (a + b - 1) / b; }

}  // namespace quiren::host::zuna
