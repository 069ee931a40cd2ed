#pragma once

#include "proprietary/backends/zuna/v3/flows/FlowPlan.h"

// The two halves of CommitTiles, which applies the result of a search for tiles to the module.

namespace mlir::zuna::V3_0 {

// Annotates the operations with their tiles and with the places of their data on the chip, for the
// encoders. dialect/Annotations.def lists these annotations. Most of them are named after the field
// of a command that gets their value.
void WriteDecisions(const TileContext& context, const FlowPlan& plan);

// Makes one flow of all flows that are computed together, by moving their operations into the first
// one's block. Removes the loaders of tensors that are already on the chip, and the stores of
// tensors that nothing reads from memory any more.
void JoinFlows(const TileContext& context, const FlowPlan& plan);

}  // namespace mlir::zuna::V3_0
