#include "proprietary/backends/zuna/v3/dialect/Queries.h"
#include "proprietary/backends/zuna/v3/engines/DependencyAnalysis.h"
#include "proprietary/backends/zuna/v3/passes/FlowBlocks.h"
#include "proprietary/backends/zuna/v3/passes/FunctionPass.h"

namespace quiren::zuna::V3_0 {
namespace {

using namespace mlir::zuna::V3_0;
using mlir::Operation;

// Returns whether the operation has one of these annotations. `op` can be null.
bool HasAny(Operation* op, llvm::ArrayRef<IntegerAnnotation> annotations) {
  return op && llvm::any_of(annotations, [&](const IntegerAnnotation& annotation) {
           return op->hasAttr(annotation);
         });
}

// Removes waits that aren't necessary, because an earlier loader has waited for the same signal.
// Before a table is loaded, its loader waits until the element-wise engine no longer needs the
// previous tables. If several tables are loaded between two passes of this engine, only the first
// one has to wait.
void RemoveRepeatedWaits(mlir::Block& flow, DependencyAnalysis& analysis) {
  llvm::SmallVector<Operation*> repeated;
  bool hasWaited = false;
  for (Operation& op : flow) {
    if (mlir::isa<CfldCfgOp>(op)) {
      const auto waitsForEwe = [](Operation* user) {
        return HasAny(user, {annotations::ewe_cfld_const.wait, annotations::ewe_cfld_lut.wait});
      };
      if (llvm::none_of(op.getUsers(), waitsForEwe)) continue;
      if (hasWaited) repeated.append(op.user_begin(), op.user_end());
      hasWaited = true;
    } else if (mlir::isa<EweToSbOp>(op)) {
      // A pass of the engine ends here. If it gives a signal, the next tables must wait for that.
      const auto [activation, operation] = FindEwePair(&op);
      const bool givesSignal = HasAny(activation, {annotations::ewe_cfld_const.wakeup,
                                                   annotations::ewe_cfld_lut.wakeup}) ||
                               HasAny(operation, {annotations::ewe_cfld_const.wakeup});
      if (givesSignal) hasWaited = false;
    }
  }
  // Remove each wait together with the signal for it.
  for (Operation* loader : repeated) {
    analysis.DropRelease(loader, annotations::ewe_cfld_const);
    analysis.DropRelease(loader, annotations::ewe_cfld_lut);
  }
}

// Annotates operations with the signals for which they wait, and with those that they give. The
// engines of a core work at the same time, and wait for each other by these signals. The operations
// tell the analysis what they make and read, and the analysis writes the annotations.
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
