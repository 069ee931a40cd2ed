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

// The loaders of tables form groups, which load their tables together. All loaders of a group use
// the result of the same CfldCfgOp, which stands for the group.

// Returns whether `op` is the CfldCfgOp of a group of loaders that must wait. Such a group replaces
// tables of the element-wise engine, and waits until the engine no longer needs the old tables.
bool IsWaitingGroup(Operation& op) {
  return mlir::isa<CfldCfgOp>(op) && llvm::any_of(op.getUsers(), [](Operation* loader) {
           return HasAny(loader,
                         {annotations::ewe_cfld_const.wait, annotations::ewe_cfld_lut.wait});
         });
}

// Returns whether the element-wise engine signals after `op` that it no longer needs its tables.
// There are two signals: one for tables with values for each channel, and one for lookup tables,
// which only activations have.
bool ReleasesTables(Operation& op) {
  auto result = mlir::dyn_cast<EweToSbOp>(op);  // the engine writes its result
  if (!result) return false;
  const auto [activation, operation] = FindEwePair(result);
  return HasAny(activation,
                {annotations::ewe_cfld_const.wakeup, annotations::ewe_cfld_lut.wakeup}) ||
         HasAny(operation, {annotations::ewe_cfld_const.wakeup});
}

// Loaders that replace tables of the element-wise engine first wait for its signal that it no
// longer needs them. If several groups of loaders wait for the same signal, the first wait is
// enough. Returns the groups that needn't wait.
llvm::SmallVector<Operation*> FindRepeatedWaits(mlir::Block& flow) {
  llvm::SmallVector<Operation*> repeated;
  bool hasWaited = false;  // whether a group has already waited for the latest signal
  for (Operation& op : flow) {
    if (ReleasesTables(op)) {
      hasWaited = false;  // this is a new signal
    } else if (IsWaitingGroup(op)) {
      if (hasWaited) repeated.push_back(&op);
      hasWaited = true;
    }
  }
  return repeated;
}

// Removes waits that aren't necessary, together with the signals for them.
void RemoveRepeatedWaits(mlir::Block& flow, DependencyAnalysis& analysis) {
  for (Operation* group : FindRepeatedWaits(flow)) {
    for (Operation* loader : group->getUsers()) {
      analysis.DropRelease(loader, annotations::ewe_cfld_const);
      analysis.DropRelease(loader, annotations::ewe_cfld_lut);
    }
  }
}

// Annotates operations that must wait for others, and the operations that give the signals for
// these waits. To find them, each operation tells `analysis` what it reads and writes.
void AnnotateSignals(mlir::Block& block, DependencyAnalysis& analysis) {
  for (auto op : block.getOps<DependencyInterface>()) op.analyzeDependency(analysis);
}

// Lets the engines of a core, which work at the same time, wait for each other where necessary.
mlir::LogicalResult AnalyzeDependencies(mlir::func::FuncOp function) {
  DependencyAnalysis analysis;
  for (mlir::Block& block : function) AnnotateSignals(block, analysis);
  for (mlir::Block& block : function) {
    const bool isForEngines = GetFlow(block) != nullptr;  // other blocks load no tables
    if (isForEngines) RemoveRepeatedWaits(block, analysis);
  }
  return mlir::success();
}

}  // namespace

std::unique_ptr<mlir::Pass> CreateDependencyAnalysisPass() {
  return std::make_unique<FunctionPass>("(anonymous namespace)::DependencyAnalysisPass",
                                        AnalyzeDependencies);
}

}  // namespace quiren::zuna::V3_0
