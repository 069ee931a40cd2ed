#include "proprietary/backends/zuna/v3/dialect/Queries.h"
#include "proprietary/backends/zuna/v3/engines/DependencyAnalysis.h"
#include "proprietary/backends/zuna/v3/passes/FlowBlocks.h"
#include "proprietary/backends/zuna/v3/passes/FunctionPass.h"

namespace quiren::zuna::V3_0 {
namespace {

using namespace mlir::zuna::V3_0;
using mlir::Operation;

bool HasAny(Operation* op, llvm::ArrayRef<IntegerNote> marks) {
  return op && llvm::any_of(marks, [&](const IntegerNote& mark) { return op->hasAttr(mark); });
}

// The loader of tables waits until the element-wise engine no longer needs the tables before them.
// All tables that are loaded between two passes of the engine wait for the same, so only the first
// of them has to. Removes the other waits.
void RemoveRepeatedWaits(mlir::Block& flow, DependencyAnalysis& analysis) {
  llvm::SmallVector<Operation*> repeated;
  bool hasWaited = false;
  for (Operation& op : flow) {
    if (mlir::isa<CfldCfgOp>(op)) {
      const auto waitsForEwe = [](Operation* user) {
        return HasAny(user, {notes::ewe_cfld_const.wait, notes::ewe_cfld_lut.wait});
      };
      if (llvm::none_of(op.getUsers(), waitsForEwe)) continue;
      if (hasWaited) repeated.append(op.user_begin(), op.user_end());
      hasWaited = true;
    } else if (mlir::isa<EweToSbOp>(op)) {
      // The end of a pass. If the engine gives a signal there, the next tables must wait again.
      const auto [activation, operation] = FindEwePair(&op);
      if (HasAny(activation, {notes::ewe_cfld_const.wakeup, notes::ewe_cfld_lut.wakeup}) ||
          HasAny(operation, {notes::ewe_cfld_const.wakeup})) {
        hasWaited = false;
      }
    }
  }
  for (Operation* loader : repeated) {
    analysis.DropRelease(loader, notes::ewe_cfld_const);
    analysis.DropRelease(loader, notes::ewe_cfld_lut);
  }
}

mlir::LogicalResult AnalyzeDependencies(mlir::func::FuncOp function) {
  DependencyAnalysis analysis;
  for (mlir::Block& block : function) {
    for (Operation& op : block) {
      if (auto interface = mlir::dyn_cast<DependencyInterface>(op)) {
        interface.analyzeDependency(analysis);
      }
    }
  }
  for (mlir::Block& block : function) {
    if (GetFlow(block)) RemoveRepeatedWaits(block, analysis);
  }
  return mlir::success();
}

}  // namespace

std::unique_ptr<mlir::Pass> CreateDependencyAnalysisPass() {
  return std::make_unique<FunctionPass>("(anonymous namespace)::DependencyAnalysisPass",
                                        AnalyzeDependencies);
}

}  // namespace quiren::zuna::V3_0
