#include "proprietary/backends/zuna/v3/dialect/Queries.h"
#include "proprietary/backends/zuna/v3/flows/FlowTiles.h"
#include "proprietary/backends/zuna/v3/passes/FunctionPass.h"
#include "proprietary/backends/zuna/v3/weight/Compression.h"
#include "proprietary/backends/zuna/v3/weight/Weights.h"
#include "proprietary/backends/zuna/weights/ByteCount.h"

namespace quiren::zuna::V3_0 {
namespace {

using namespace mlir::zuna::V3_0;

// Returns whether a filter becomes so much smaller by compression that it pays. Compression leaves
// out the most frequent value, and stores where it was. It goes through the filter byte by byte, or
// in steps of two bytes if the filter has floats.
bool IsWorthCompressing(ConstTensorOp constant) {
  constexpr double kMinShareLeftOut = 1.0 / 8;
  const qir::Shape& filter = mlir::qir::GetValueShape(constant);
  const uint32_t itemSize = GetItemSize(filter.type);
  const size_t size = size_t{filter.GetNumElements()} * GetWeightSize(filter.type);
  const WeightBytes bytes(constant.getValueAttr().getBytes().data(), filter);
  const auto isWorthIt = [&](uint32_t itemsLeftOut) {
    const uint64_t bytesLeftOut = uint64_t{itemsLeftOut} * itemSize;
    return static_cast<double>(bytesLeftOut) / size >= kMinShareLeftOut;
  };
  // First count only the low bytes of two-byte items. No item is more frequent than its low byte,
  // so this is often enough to say no.
  if (itemSize == 2 && !isWorthIt(CountMostFrequentLowByte(bytes.data(), size / 2))) return false;
  return isWorthIt(FindMostFrequentItem({bytes.data(), size}, itemSize).count);
}

// Returns whether the loader's flow can still be computed in tiles. The room that the filter takes
// on the chip depends on the loader's annotations. Returns false for any flow with a FusedConcatOp.
bool CanTile(FlowTiles& tiles, CbldWtOp loader) {
  mlir::Block& flow = *loader->getBlock();
  if (!flow.getOps<FusedConcatOp>().empty()) return false;
  tiles.Reset();
  return PushStep(tiles, flow) == StepStatus::Joined && DoTile(tiles.context);
}

// Annotates the loaders of filters that should be compressed. With `isPruned`, the caller has said
// that the network has many zeros, so all filters should be compressed whose layout allows it.
mlir::LogicalResult AnalyzeFilters(mlir::func::FuncOp function, bool isPruned) {
  FlowTiles tiles;
  function.walk([&](CbldWtOp loader) {
    auto constant = loader.getInput().getDefiningOp<ConstTensorOp>();
    if (!constant || !HasCompressibleWeightMode(loader)) return;
    const bool mustCompress =
        isPruned || loader.getWeightMode() == ConvWeightMode::WgtFCActZeroSkip;
    if (!mustCompress && !IsWorthCompressing(constant)) return;

    // A compressed filter takes another amount of room on the chip. Keep the annotation only if
    // there are still tiles for the flow.
    SetFlag(loader, annotations::WgtCompress);
    if (!CanTile(tiles, loader)) {
      loader->removeAttr(annotations::WgtCompress);
    } else if (isPruned) {
      SetFlag(loader, annotations::WgtPruned);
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
