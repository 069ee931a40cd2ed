// Checks how the commands of ZUNA 1.5 to 2.1 schedule their work. The simulator computes whole
// tensors, one command after the other. A chip cuts them into tiles, keeps these in small buffers,
// and works on several of them at the same time. If the commands get this wrong, the simulator's
// results are still right, but not those of a chip.
//
// Each function refuses a command, as the stages do, if its fields contradict each other.
#pragma once

#include "host/zuna/Command.h"

namespace quiren::host::zuna {

// Checks that the tiles of a command cover its result, and that each tile has the part of the input
// from which it is computed. `next` is the second command of a group, which reads the tiles of the
// first one, or nullptr if `command` stores its result.
void CheckTiles(const Command& command, const Command* next);

// Checks that the stages of a command have enough room in the share buffer, through which they pass
// their results on.
void CheckRoomInShareBuffer(const Command& command);

// Checks that the stages of a group read the share buffer where the stage before has written, and
// overwrite nothing that is still needed. `second` is nullptr if the group has a single command.
void CheckShareBuffer(const Command& first, const Command* second);

// Checks that the inputs and filters of a group's convolutions have places of their own in the
// convolution buffer. CheckTiles must have accepted both commands.
void CheckConvolutionBuffer(const Command& first, const Command* second);

}  // namespace quiren::host::zuna
