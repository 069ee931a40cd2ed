#include "proprietary/backends/zuna/v3/dialect/Queries.h"
#include "proprietary/backends/zuna/v3/flows/FlowTiles.h"
#include "proprietary/backends/zuna/v3/passes/FunctionPass.h"
#include "proprietary/backends/zuna/v3/weight/Compression.h"
#include "proprietary/backends/zuna/v3/weight/Weights.h"
#include "proprietary/backends/zuna/weights/ByteCount.h"

namespace quiren::zuna::V3_0 {
namespace {

using namespace mlir::zuna::V3_0;

// Compression leaves out the most frequent item of a filter and stores where it was. An item is a
// byte, or two bytes if the filter has floats. Returns whether that leaves out enough of the
// filter's bytes to be worth it.
bool IsWorthCompressing(ConstTensorOp constant) {
  constexpr double kMinShareLeftOut = 1.0 / 8;
  const qir::Shape& filter = mlir::qir::GetValueShape(constant);
  const uint32_t itemSize = GetItemSize(filter.type);
  const size_t size = size_t{filter.GetNumElements()} * GetWeightSize(filter.type);
  const WeightBytes bytes(constant.getValueAttr().getBytes().data(), filter);
  const auto isWorthIt = [&](uint32_t itemsLeftOut) {
    return static_cast<double>(itemsLeftOut) / size >= kMinShareLeftOut / itemSize;
  };
  // No item of two bytes is more frequent than its low byte, and bytes are counted far faster.
  if (itemSize == 2 && !isWorthIt(CountMostFrequentLowByte(bytes.data(), size / 2))) return false;
  return isWorthIt(FindMostFrequentItem({bytes.data(), size}, itemSize).count);
}

// Returns whether there are tiles for the loader's flow. The filter's size depends on its marks.
bool CanTile(FlowTiles& tiles, CbldWtOp loader) {
  mlir::Block& flow = *loader->getBlock();
  if (!flow.getOps<FusedConcatOp>().empty()) return false;
  tiles.Reset();
  return PushStep(tiles, flow) == StepStatus::Joined && DoTile(tiles.context);
}

mlir::LogicalResult AnalyzeFilters(mlir::func::FuncOp function, bool isPruned) {
  FlowTiles tiles;
  function.walk([&](CbldWtOp loader) {
    auto constant = loader.getInput().getDefiningOp<ConstTensorOp>();
    if (!constant || !HasCompressibleWeightMode(loader)) return;
    if (!isPruned && loader.getWeightMode() != ConvWeightMode::WgtFCActZeroSkip &&
        !IsWorthCompressing(constant)) {
      return;
    }

    // Compressed filters need other room on the chip, so they may leave no tiles for the flow.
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

std::unique_ptr<mlir::Pass> CreateFilterAnalysisPass(bool isPruned) {
  return std::make_unique<FunctionPass>(
      "(anonymous namespace)::FilterAnalysisPass",
      [=](mlir::func::FuncOp function) { return AnalyzeFilters(function, isPruned); });
}

}  // namespace quiren::zuna::V3_0
