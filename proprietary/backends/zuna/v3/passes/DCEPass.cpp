#include "proprietary/backends/zuna/v3/passes/FlowBlocks.h"
#include "proprietary/backends/zuna/v3/passes/FunctionPass.h"

namespace quiren::zuna::V3_0 {
namespace {

using mlir::Operation;
using mlir::zuna::V3_0::DramBufferInterface;
using mlir::zuna::V3_0::MemoryKind;

bool IsWanted(Operation* op) {
  auto buffer = mlir::dyn_cast<DramBufferInterface>(op);
  return (buffer && buffer.getMemoryKind() == MemoryKind::kOutput) ||
         op->hasTrait<mlir::OpTrait::IsTerminator>() || op->hasAttr(notes::IsVolatile);
}

mlir::LogicalResult EliminateDeadCode(mlir::FuncOp function) {
  llvm::DenseSet<Operation*> live;
  llvm::SmallVector<Operation*, 16> operations, worklist;
  for (mlir::Block& block : function) {
    for (Operation& op : block) {
      operations.push_back(&op);
      if (IsWanted(&op)) worklist.push_back(&op);
    }
  }
  live.reserve(operations.size());
  live.insert(worklist.begin(), worklist.end());
  while (!worklist.empty()) {
    for (mlir::Value operand : worklist.pop_back_val()->getOperands()) {
      Operation* const source = operand.getDefiningOp();
      if (source && live.insert(source).second) worklist.push_back(source);
    }
  }
  for (Operation* op : llvm::reverse(operations)) {
    if (!live.count(op)) op->erase();
  }
  CleanUpBlocks(function);
  return mlir::success();
}

}  // namespace

std::unique_ptr<mlir::Pass> CreateDCEPass() {
  return std::make_unique<FunctionPass>("(anonymous namespace)::DCEPass", EliminateDeadCode);
}

}  // namespace quiren::zuna::V3_0
