#include "proprietary/backends/zuna/v3/dialect/Queries.h"
#include "proprietary/backends/zuna/v3/passes/FlowBlocks.h"
#include "proprietary/backends/zuna/v3/passes/FunctionPass.h"

namespace quiren::zuna::V3_0 {
namespace {

using namespace mlir::zuna::V3_0;

// Returns whether the flow's filters should be loaded early. They should if there are several, if
// the flow has a fully connected layer, or if it has a convolution whose image is cut into tiles,
// and all of these come before the next channels.
bool LoadsManyWeights(FlowIndicatorOp flow, llvm::ArrayRef<CbldWtOp> loaders) {
  if (loaders.size() > 1) return true;
  const bool isImageCut =
      GetIntAttr(flow, notes::TileH) != 0 || GetIntAttr(flow, notes::TileW) != 0;
  const bool walksImageFirst =
      GetIntAttr(flow, notes::TileWalkerMode) <= static_cast<int64_t>(TileWalkMode::YXBC);
  return llvm::any_of(loaders, [&](CbldWtOp loader) {
    const ConvMode mode = GetConvolution(loader).getMode();
    return mode == ConvMode::Fc || (mode == ConvMode::Conv && isImageCut && walksImageFirst);
  });
}

mlir::LogicalResult AnnotateEarlyStart(mlir::func::FuncOp function) {
  for (mlir::Block& block : function) {
    FlowIndicatorOp flow = GetFlow(block);
    if (!flow) continue;
    llvm::SmallVector<CbldWtOp, 4> loaders;
    for (auto loader : block.getOps<CbldWtOp>()) {
      mlir::Operation* const user = GetFirstUser(loader);
      if (user && user->getBlock() == &block) loaders.push_back(loader);
    }
    if (!LoadsManyWeights(flow, loaders)) continue;
    for (CbldWtOp loader : loaders) {
      if (GetConvolution(loader).getMode() != ConvMode::Dw && !IsWeightNonConstant(loader)) {
        SetMark(loader, notes::WgtEarlyStart);
      }
    }
  }
  return mlir::success();
}

}  // namespace

std::unique_ptr<mlir::Pass> CreateAnnotateWgtEarlyStartPass() {
  return std::make_unique<FunctionPass>("(anonymous namespace)::AnnotateWgtEarlyStartPass",
                                        AnnotateEarlyStart);
}

}  // namespace quiren::zuna::V3_0
