#pragma once

#include "proprietary/backends/zuna/v3/flows/Delegation.h"

// The two halves of CommitTiles.

namespace mlir::zuna::V3_0 {

// Attributes, which bear the names of the fields that encoders make of them.
void WriteDecisions(const TileContext& context, const Delegation& delegation);

// Moves all flows into the first one's block. Loaders of what lies on the chip already go, and with
// them the stores that nobody else reads.
void JoinFlows(const TileContext& context, const Delegation& delegation);

}  // namespace mlir::zuna::V3_0
