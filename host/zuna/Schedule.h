// Checks how the commands of ZUNA 1.5 to 2.1 schedule their work.
//
// The simulator computes whole tensors, one command after the other. A chip computes the result of
// a command tile by tile. It keeps the tiles in two small buffers, and its stages work on several
// tiles at the same time:
//
// - The convolution buffer holds what a convolution reads: tiles of its input, and its filter.
// - The share buffer holds what one stage of a command passes on to the next one.
//
// The fields of a command tell how the tiles are cut, and where they lie in these buffers. With a
// wrong value there, the simulator would still compute the right result, but a chip wouldn't.
//
// A group is a single command, or two commands of which the second one reads the result of the
// first one on the chip, without a detour through memory.
//
// Each function below throws a CommandError if the fields of a command contradict each other.
#pragma once

#include "host/zuna/Command.h"

namespace quiren::host::zuna {

// Checks that the tiles of a command cover its result, and that the accelerator loads for each tile
// exactly the part of the input from which the tile is computed. If `command` is the first of two
// commands in a group, `consumer` is the second one, which reads these tiles. Otherwise it is
// nullptr.
void CheckTiles(const Command& command, const Command* consumer);

// Checks that the banks of the share buffer which a command uses are large enough for its blocks.
void CheckRoomInShareBuffer(const Command& command);

// Checks that each stage of a group reads the banks of the share buffer to which the stage before
// it has written, and that no stage overwrites data that another one still needs. `second` is
// nullptr if the group has a single command.
void CheckBanksOfShareBuffer(const Command& first, const Command* second);

// Checks that the inputs and filters of a group's convolutions lie in different pages of the
// convolution buffer. `second` is nullptr if the group has a single command. CheckTiles must have
// accepted the commands before.
void CheckConvolutionBuffer(const Command& first, const Command* second);

}  // namespace quiren::host::zuna
