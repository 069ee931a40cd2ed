#pragma once

#include "proprietary/backends/zuna/v3/flows/Delegation.h"

// The two steps of CommitTiles, in their order.

namespace mlir::zuna::V3_0 {

// Writes the tiles and the places on the chip to the operations, as the attributes ("notes") of
// dialect/Notes.def. Most of them have the name of the command's field that the encoders make of
// them.
void WriteDecisions(const TileContext& context, const Delegation& delegation);

// Moves the operations of all flows into the first flow's block. Removes the loaders of tensors
// that are on the chip already, and the stores of tensors that nothing else reads.
void JoinFlows(const TileContext& context, const Delegation& delegation);

}  // namespace mlir::zuna::V3_0
