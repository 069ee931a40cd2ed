#pragma once

#include "proprietary/backends/zuna/v3/flows/FlowTiles.h"

namespace quiren::zuna::V3_0 {

// Joins successive flows to a single one, and finds tiles for it: parts of the tensors that fit in
// the chip's buffers, and that go through all operations before the next part begins. Fails and
// logs an error if the flows can't be joined, or if there are no such tiles. If `mayBypassBuffer`
// is true, the element-wise engine may take the results of a convolution directly, without the
// share buffer. What `tiles` held before is lost.
mlir::LogicalResult TileGroup(FlowTiles& tiles, llvm::ArrayRef<mlir::Block*> flows,
                              bool mayBypassBuffer);

}  // namespace quiren::zuna::V3_0
