#pragma once

#include "proprietary/backends/zuna/v3/flows/FlowTiles.h"

namespace quiren::zuna::V3_0 {

// Finds tiles for these flows together, and makes one of them. Fails, with an ERROR line, when
// there are none. With `linksInFlow` the element-wise engine may take what a convolution gives
// directly.
mlir::LogicalResult TileGroup(FlowTiles& tiles, llvm::ArrayRef<mlir::Block*> flows,
                              bool linksInFlow);

}  // namespace quiren::zuna::V3_0
