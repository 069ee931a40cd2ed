// Checks what the engine HSFL, the shuffler, keeps of each tile for later. It can keep the edges
// of a tile, which a convolution needs for the next tiles, or a part of a tile, which a later
// operation reads as its second tensor.
#pragma once

#include "host/zuna3/Layouts.h"
#include "host/zuna3/Tiles.h"

namespace quiren::host::zuna3 {

// Checks the edges of tiles that HSFL keeps, and that CBLD loads for a convolution. Throws
// CommandError if the two engines disagree about where an edge is or how large it is, or if there
// isn't enough room for all edges that are needed at the same time. `flow`, `shuffler` and `loader`
// are the packets for CFG, HSFL and CBLD. `tensor` is the convolution's input, whose edges are
// kept.
void CheckKeptEdges(const Packet& flow, const Packet& shuffler, const Packet& loader,
                    const TiledTensor& tensor);

// Checks the parts of tiles that the command HSFL_M of `shuffler` keeps. They belong to the tensor
// `kept`, and become the second tensor of an element-wise operation, whose first tensor is `first`.
// Throws CommandError if a part lacks pixels that the operation needs for the same tile of `first`.
void CheckKeptParts(const Packet& shuffler, const TiledTensor& kept, const TiledTensor& first);

// Returns the memory of the ring buffers into which HSFL_R and HSFL_B write the edges of tiles.
// `flow` is the batch's packet for CFG, and `tensor` the one whose edges are kept.
std::vector<TensorPlace<AnyField>> GetRingBuffers(const Packet& flow, const Packet& shuffler,
                                                  const TiledTensor& tensor,
                                                  const soc::Memory& memory);

}  // namespace quiren::host::zuna3
