#include "proprietary/backends/zuna/v3/passes/TilingPass.h"

#include <mlir/IR/BuiltinOps.h>

#include "common/Log.h"
#include "mlir/zuna/Ops.h"
#include "mlir/zuna/tiling/FlowTiles.h"

namespace quiren::zuna::V3_0 {
namespace {

class TilingPass : public mlir::PassWrapper<TilingPass, mlir::OperationPass<mlir::FuncOp>> {
 public:
  llvm::StringRef getName() const override { return "(anonymous namespace)::TilingPass"; }

  void runOnOperation() override {
    TileContext context;
    for (mlir::Block& block : getOperation()) {
      if (block.empty() || !mlir::isa<mlir::zuna::V3_0::FlowIndicatorOp>(block.back()) ||
          block.back().hasAttr("FirstTileC")) {
        continue;
      }
      context.Reset();
      if (PushStep(context, block) != StepStatus::Joined || !DoTile(context)) {
        LogError("Failed to fuse selected flows.");
        return signalPassFailure();
      }
      CommitTiles(context);
    }
  }
};

}  // namespace

std::unique_ptr<mlir::Pass> CreateTilingPass() { return std::make_unique<TilingPass>(); }

}  // namespace quiren::zuna::V3_0
