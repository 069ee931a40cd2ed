#pragma once

#include <mlir/IR/Block.h>

#include "proprietary/backends/zuna/v3/tiling/TileSearch.h"

// Flows of operations join a search for tiles, and learn what it decided:
//
//   TileContext context;
//   if (PushStep(context, flow) == StepStatus::Joined && DoTile(context)) CommitTiles(context);

namespace quiren::zuna::V3_0 {

// Adds a block that ends with a `zuna.flow_indicator`. After a failure the context is good for
// nothing until it is reset.
StepStatus PushStep(TileContext& context, mlir::Block& flow);

// Writes tiles and places to the operations, as attributes that encoders read. Several flows become
// one, in the first one's block.
void CommitTiles(TileContext& context);

}  // namespace quiren::zuna::V3_0
