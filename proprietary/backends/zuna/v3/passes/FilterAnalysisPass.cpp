#include "proprietary/backends/zuna/v3/dialect/Queries.h"
#include "proprietary/backends/zuna/v3/flows/FlowTiles.h"
#include "proprietary/backends/zuna/v3/passes/FunctionPass.h"
#include "proprietary/backends/zuna/v3/weight/Compression.h"
#include "proprietary/backends/zuna/v3/weight/Weights.h"
#include "proprietary/backends/zuna/weights/ByteCount.h"

namespace quiren::zuna::V3_0 {
namespace {

using namespace mlir::zuna::V3_0;

// Compression normally leaves out the most frequent value of a filter. Returns whether this saves
// at least an eighth of the filter's bytes. `valueBytes` is 2 for floating-point numbers, and 1 for
// integers, even if a weight has 16 bits.
bool IsWorthCompressing(llvm::ArrayRef<uint8_t> filter, uint32_t valueBytes) {
  const auto savesEnough = [&](uint32_t numLeftOut) {
    constexpr double kMinSavedShare = 1.0 / 8;
    const uint64_t savedBytes = uint64_t{numLeftOut} * valueBytes;
    return static_cast<double>(savedBytes) / filter.size() >= kMinSavedShare;
  };

  if (valueBytes == 2) {
    // To save time, first count only the low byte of each value. No value can be more frequent than
    // its low byte, so if that isn't frequent enough, the value isn't either.
    const size_t numValues = filter.size() / 2;
    if (!savesEnough(CountMostFrequentLowByte(filter.data(), numValues))) return false;
  }
  return savesEnough(FindMostFrequentItem(filter, valueBytes).count);
}

bool IsWorthCompressing(ConstTensorOp filter) {
  const qir::Shape& shape = mlir::qir::GetValueShape(filter);
  // This converts weights that have 32 bits, since the accelerator only computes with 8 or 16 bits.
  const WeightBytes weights(filter.getValueAttr().getBytes().data(), shape);
  const size_t size = size_t{shape.GetNumElements()} * GetWeightSize(shape.type);
  return IsWorthCompressing({weights.data(), size}, GetItemSize(shape.type));
}

// Returns whether there are tiles in which the data of a flow fits on the chip. Returns false for
// any flow with a FusedConcatOp.
bool CanTile(FlowTiles& tiles, mlir::Block& flow) {
  if (!flow.getOps<FusedConcatOp>().empty()) return false;
  tiles.Reset();
  return PushStep(tiles, flow) == StepStatus::Joined && DoTile(tiles.context);
}

// Returns whether the loader's flow would still fit on the chip with a compressed filter, which
// takes another amount of room there.
bool CanTileCompressed(FlowTiles& tiles, CbldWtOp loader) {
  SetFlag(loader, annotations::WgtCompress);  // only for CanTile, which reads it
  const bool canTile = CanTile(tiles, *loader->getBlock());
  loader->removeAttr(annotations::WgtCompress);
  return canTile;
}

// Returns whether a filter can be compressed, and is worth it. Doesn't check whether it fits on the
// chip then. If `isPruned` is true, the user has said that the network has many zeros.
bool ShouldCompress(CbldWtOp loader, bool isPruned) {
  auto constant = loader.getInput().getDefiningOp<ConstTensorOp>();
  if (!constant || !HasCompressibleWeightMode(loader)) return false;
  const bool needsNoSaving = isPruned || loader.getWeightMode() == ConvWeightMode::WgtFCActZeroSkip;
  return needsNoSaving || IsWorthCompressing(constant);
}

// Decides which filters to compress, and annotates the operations that load them. With `isPruned`,
// the user has said that the network has many zeros.
mlir::LogicalResult AnalyzeFilters(mlir::func::FuncOp function, bool isPruned) {
  FlowTiles tiles;
  function.walk([&](CbldWtOp loader) {
    if (!ShouldCompress(loader, isPruned) || !CanTileCompressed(tiles, loader)) return;
    SetFlag(loader, annotations::WgtCompress);
    if (isPruned) SetFlag(loader, annotations::WgtPruned);  // leave out zeros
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
