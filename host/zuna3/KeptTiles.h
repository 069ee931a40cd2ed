// Checks what the engine HSFL keeps of each tile for later: the edges that the next tiles need, and
// parts that another operation reads.
#pragma once

#include "host/zuna3/Tiles.h"

namespace quiren::host::zuna3 {

// Checks that the loader of a convolution, CBLD, finds the edges of tiles that HSFL keeps for it.
// `shuffler` and `loader` are the packets of these engines, `flow` is that for CFG. `tensor` is the
// one whose edges are kept. Throws CommandError if they don't fit together.
void CheckKeptEdges(const Packet& flow, const Packet& shuffler, const Packet& loader,
                    const TiledTensor& tensor);

// Checks that an operation reads the parts of tiles that the command HSFL_M of `shuffler` keeps.
// `kept` is the tensor that they belong to. The parts become the operation's second tensor, so they
// must have the pixels that the tiles of its first tensor have, `first`. Throws CommandError if
// not.
void CheckKeptParts(const Packet& shuffler, const TiledTensor& kept, const TiledTensor& first);

}  // namespace quiren::host::zuna3
