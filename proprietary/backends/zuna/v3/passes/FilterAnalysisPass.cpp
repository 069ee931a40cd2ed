#include "proprietary/backends/zuna/v3/dialect/Queries.h"
#include "proprietary/backends/zuna/v3/flows/FlowTiles.h"
#include "proprietary/backends/zuna/v3/passes/FunctionPass.h"

namespace quiren::zuna::V3_0 {
namespace {

using namespace mlir::zuna::V3_0;

// Whether the flow can still be tiled with the filter compressed.
bool CanTile(FlowTiles& tiles, CbldWtOp loader) {
  mlir::Block& flow = *loader->getBlock();
  if (!flow.getOps<FusedConcatOp>().empty()) return false;
  tiles.Reset();
  return PushStep(tiles, flow) == StepStatus::Joined && DoTile(tiles.context);
}

mlir::LogicalResult AnalyzeFilters(mlir::FuncOp function, bool isPruned,
                                   const FilterSurvey& survey) {
  FlowTiles tiles;
  function.walk([&](CbldWtOp loader) {
    auto constant = loader.input().getDefiningOp<ConstTensorOp>();
    if (!constant || !HasCompressibleWeightMode(loader)) return;
    if (!isPruned && loader.weightMode() != ConvWeightMode::WgtFCActZeroSkip &&
        !survey.IsWorthCompressing(mlir::qir::GetValueShape(constant),
                                   constant.valueAttr().getBytes())) {
      return;
    }
    SetMark(loader, notes::WgtCompress);
    if (!CanTile(tiles, loader)) {
      loader->removeAttr(notes::WgtCompress);
    } else if (isPruned) {
      SetMark(loader, notes::WgtPruned);
    }
  });
  return mlir::success();
}

}  // namespace

std::unique_ptr<mlir::Pass> CreateFilterAnalysisPass(bool isPruned, const FilterSurvey& survey) {
  return std::make_unique<FunctionPass>(
      "(anonymous namespace)::FilterAnalysisPass",
      [=](mlir::FuncOp function) { return AnalyzeFilters(function, isPruned, survey); });
}

}  // namespace quiren::zuna::V3_0
