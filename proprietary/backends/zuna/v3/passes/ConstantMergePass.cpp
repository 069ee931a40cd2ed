#include "proprietary/backends/zuna/v3/dialect/Ops.h"
#include "proprietary/backends/zuna/v3/passes/FunctionPass.h"

namespace quiren::zuna::V3_0 {
namespace {

// Moves all constants, such as filters and tables, to the function's first block. Later passes can
// then reorder the other blocks, and each constant still comes before its users.
mlir::LogicalResult MoveConstantsToFirstBlock(mlir::func::FuncOp function) {
  mlir::Operation* const endOfFirstBlock = function.front().getTerminator();
  for (mlir::Block& block : llvm::drop_begin(function)) {
    for (mlir::Operation& op : llvm::make_early_inc_range(block)) {
      auto buffer = mlir::dyn_cast<mlir::zuna::V3_0::DramBufferInterface>(op);
      if (buffer && buffer.getMemoryKind() == mlir::zuna::V3_0::MemoryKind::kConstant) {
        op.moveBefore(endOfFirstBlock);
      }
    }
  }
  return mlir::success();
}

}  // namespace

std::unique_ptr<mlir::Pass> CreateConstantMergePass() {
  return std::make_unique<FunctionPass>("(anonymous namespace)::ConstantMergePass",
                                        MoveConstantsToFirstBlock);
}

}  // namespace quiren::zuna::V3_0
