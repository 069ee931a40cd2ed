#include "common/ParallelFor.h"
#include "proprietary/backends/zuna/v3/dialect/Queries.h"
#include "proprietary/backends/zuna/v3/flows/FlowTiles.h"
#include "proprietary/backends/zuna/v3/passes/FunctionPass.h"
#include "proprietary/backends/zuna/v3/weight/Compression.h"
#include "proprietary/backends/zuna/v3/weight/Weights.h"
#include "proprietary/backends/zuna/weights/ByteCount.h"

namespace quiren::zuna::V3_0 {
namespace {

using namespace mlir::zuna::V3_0;

// Whether leaving out the most frequent value saves more than it costs to tell where it was.
bool IsWorthCompressing(const qir::Shape& filter, mlir::qir::BytesAttr weights) {
  const uint32_t itemSize = GetItemSize(filter.type);
  const size_t size = size_t{filter.GetNumElements()} * GetWeightSize(filter.type);
  const WeightBytes bytes(weights.getBytes().data(), filter);
  const auto isWorthIt = [&](uint32_t leftOut) {
    return static_cast<double>(leftOut) / size >= (itemSize == 2 ? 0.0625 : 0.125);
  };
  if (itemSize == 2 && !isWorthIt(CountMostFrequentLowByte(bytes.data(), size / 2))) return false;
  return isWorthIt(FindMostFrequentItem({bytes.data(), size}, itemSize).count);
}

// Whether the flow can still be tiled with the filter compressed.
bool CanTile(FlowTiles& tiles, CbldWtOp loader) {
  mlir::Block& flow = *loader->getBlock();
  if (!flow.getOps<FusedConcatOp>().empty()) return false;
  tiles.Reset();
  return PushStep(tiles, flow) == StepStatus::Joined && DoTile(tiles.context);
}

mlir::LogicalResult AnalyzeFilters(mlir::FuncOp function, bool isPruned) {
  llvm::SmallVector<CbldWtOp> loaders;
  function.walk([&](CbldWtOp loader) {
    if (loader.input().getDefiningOp<ConstTensorOp>() && HasCompressibleWeightMode(loader)) {
      loaders.push_back(loader);
    }
  });
  std::vector<uint8_t> isWorthIt(loaders.size(), true);
  if (!isPruned) {
    std::vector<uint64_t> bytes;
    for (CbldWtOp loader : loaders) {
      bytes.push_back(loader.input().getDefiningOp<ConstTensorOp>().valueAttr().getSize());
    }
    ParallelFor(bytes, [&](size_t i) {
      CbldWtOp loader = loaders[i];
      auto constant = loader.input().getDefiningOp<ConstTensorOp>();
      isWorthIt[i] = loader.weightMode() == ConvWeightMode::WgtFCActZeroSkip ||
                     IsWorthCompressing(mlir::qir::GetValueShape(constant), constant.valueAttr());
    });
  }
  FlowTiles tiles;
  for (size_t i = 0; i < loaders.size(); ++i) {
    if (!isWorthIt[i]) continue;
    SetMark(loaders[i], notes::WgtCompress);
    if (!CanTile(tiles, loaders[i])) {
      loaders[i]->removeAttr(notes::WgtCompress);
    } else if (isPruned) {
      SetMark(loaders[i], notes::WgtPruned);
    }
  }
  return mlir::success();
}

}  // namespace

std::unique_ptr<mlir::Pass> CreateFilterAnalysisPass(bool isPruned) {
  return std::make_unique<FunctionPass>(
      "(anonymous namespace)::FilterAnalysisPass",
      [isPruned](mlir::FuncOp function) { return AnalyzeFilters(function, isPruned); });
}

}  // namespace quiren::zuna::V3_0
