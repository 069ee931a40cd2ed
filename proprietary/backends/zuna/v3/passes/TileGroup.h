#pragma once

#include "proprietary/backends/zuna/v3/flows/FlowTiles.h"

namespace quiren::zuna::V3_0 {

// Finds tiles in which `flows` are computed together, and joins the flows to a single one. Fails
// and logs an error if there are no such tiles. If `linksInFlow` is true, the element-wise engine
// may take the results of a convolution directly, without the share buffer. `tiles` may have been
// used before.
mlir::LogicalResult TileGroup(FlowTiles& tiles, llvm::ArrayRef<mlir::Block*> flows,
                              bool linksInFlow);

}  // namespace quiren::zuna::V3_0
