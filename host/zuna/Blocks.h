#pragma once

#include <vector>

#include "host/zuna/Command.h"

namespace quiren::host::zuna {

// A part of a tile that the accelerator computes at once. It has 512 elements.
struct Block {
  int64_t width, height, channels;
};

// Returns the different blocks of a command that isn't depthwise or fully connected. The last tiles
// along an axis can have other blocks than the others.
std::vector<Block> GetBlocks(const Command& command);

// Returns a / b, rounded up. `a` must not be negative.
inline int64_t DivideUp(int64_t a, int64_t b) { return (a + b - 1) / b; }

}  // namespace quiren::host::zuna
