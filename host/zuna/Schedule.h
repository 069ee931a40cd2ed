// Checks how the commands of ZUNA 1.5 to 2.1 schedule their work. The simulator computes whole
// tensors, one command after the other. A chip cuts them into tiles, keeps these in small buffers,
// and works on several of them at the same time. If the commands get this wrong, the simulator's
// results are still right, but not those of a chip.
//
// Each function refuses a command, as the stages do, if its fields contradict each other.
#pragma once

#include <array>

#include "host/zuna/Command.h"

namespace quiren::host::zuna {

// Checks that the tiles of a command cover its result, and that each tile has the part of the input
// from which it is computed. `next` is the second command of a group, which reads the tiles of the
// first one, or nullptr if `command` stores its result.
void CheckTiles(const Command& command, const Command* next);

// Checks that the inputs and filters of a group have their own places in the convolution buffer.
// `second` is nullptr if the group has a single command.
void CheckConvolutionBuffer(const Command& first, const Command* second);

// Checks that the stages of a group pass their results on in the share buffer, without overwriting
// what is still needed. `second` is nullptr if the group has a single command.
void CheckShareBuffer(const Command& first, const Command* second);

// A part of a tile that the accelerator computes at once. It has 512 elements.
struct Block {
  int64_t width, height, channels;
};

// Returns the blocks of a command that isn't depthwise or fully connected. There are eight kinds of
// tiles, which can have different blocks: a tile can be the last one along x, y and the channels.
std::array<Block, 8> GetBlocks(const Command& command);

// Returns a / b, rounded up. `a` must not be negative.
inline int64_t DivideUp(int64_t a, int64_t b) { return (a + b - 1) / b; }

}  // namespace quiren::host::zuna
