#include "proprietary/backends/zuna/v3/passes/FlowBlocks.h"
#include "proprietary/backends/zuna/v3/passes/FunctionPass.h"
#include "proprietary/backends/zuna/v3/passes/TileGroup.h"

namespace quiren::zuna::V3_0 {
namespace {

// Finds tiles for each flow that has none yet, which is a flow without the annotation `FirstTileC`.
// Each flow is tiled by itself.
mlir::LogicalResult TileFlows(mlir::func::FuncOp function) {
  FlowTiles tiles({.maxSteps = 1});
  for (mlir::Block& block : function) {
    const auto flow = GetFlow(block);
    if (flow && !flow->hasAttr(annotations::FirstTileC) &&
        failed(TileGroup(tiles, &block, /*mayBypassBuffer=*/false))) {
      return mlir::failure();
    }
  }
  return mlir::success();
}

}  // namespace

std::unique_ptr<mlir::Pass> CreateTilingPass() {
  return std::make_unique<FunctionPass>("(anonymous namespace)::TilingPass", TileFlows);
}

}  // namespace quiren::zuna::V3_0
