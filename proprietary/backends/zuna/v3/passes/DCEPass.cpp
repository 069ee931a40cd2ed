#include "proprietary/backends/zuna/v3/passes/FlowBlocks.h"
#include "proprietary/backends/zuna/v3/passes/FunctionPass.h"

namespace quiren::zuna::V3_0 {
namespace {

using mlir::Operation;
using mlir::zuna::V3_0::DramBufferInterface;
using mlir::zuna::V3_0::MemoryKind;

// Returns whether the operation must stay even if no other operation uses its result.
bool MustStay(Operation* op) {
  auto buffer = mlir::dyn_cast<DramBufferInterface>(op);
  return (buffer && buffer.getMemoryKind() == MemoryKind::kOutput) ||
         op->hasTrait<mlir::OpTrait::IsTerminator>() || op->hasAttr(annotations::IsVolatile);
}

// Removes operations whose results nothing uses, unless they must stay, and blocks that become
// empty.
mlir::LogicalResult EliminateDeadCode(mlir::func::FuncOp function) {
  // Go from the last operation to the first one, so that the unused users of an operation are
  // removed before the operation itself.
  for (mlir::Block& block : llvm::reverse(function)) {
    for (Operation& op : llvm::make_early_inc_range(llvm::reverse(block))) {
      if (op.use_empty() && !MustStay(&op)) op.erase();
    }
  }
  CleanUpBlocks(function);
  return mlir::success();
}

}  // namespace

std::unique_ptr<mlir::Pass> CreateDCEPass() {
  return std::make_unique<FunctionPass>("(anonymous namespace)::DCEPass", EliminateDeadCode);
}

}  // namespace quiren::zuna::V3_0
