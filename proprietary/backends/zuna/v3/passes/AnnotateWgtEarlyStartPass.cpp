#include "proprietary/backends/zuna/v3/dialect/Queries.h"
#include "proprietary/backends/zuna/v3/passes/FlowBlocks.h"
#include "proprietary/backends/zuna/v3/passes/FunctionPass.h"

namespace quiren::zuna::V3_0 {
namespace {

using namespace mlir::zuna::V3_0;

// Returns whether a flow's filters should be loaded before the flow begins. They should if there
// are several filters, or if there is a fully connected layer. They should also if there is a
// convolution whose image is cut into tiles, and the tiles go through the whole image before they
// go on to the next channels.
bool LoadsManyWeights(FlowIndicatorOp flow, llvm::ArrayRef<CbldWtOp> loaders) {
  if (loaders.size() > 1) return true;
  const bool isImageCut =
      GetIntAttr(flow, annotations::TileH) != 0 || GetIntAttr(flow, annotations::TileW) != 0;
  const bool walksImageFirst =
      GetIntAttr(flow, annotations::TileWalkerMode) <= static_cast<int64_t>(TileWalkMode::YXBC);
  return llvm::any_of(loaders, [&](CbldWtOp loader) {
    const ConvMode mode = GetConvolution(loader).getMode();
    return mode == ConvMode::Fc || (mode == ConvMode::Conv && isImageCut && walksImageFirst);
  });
}

// Annotates the loaders of filters that may be loaded before their flow begins, so that the
// convolution needn't wait for them. A flow is a block with the operations of a layer, or of
// several layers that are computed together.
mlir::LogicalResult AnnotateEarlyStart(mlir::func::FuncOp function) {
  for (mlir::Block& block : function) {
    FlowIndicatorOp flow = GetFlow(block);
    if (!flow) continue;

    // Find the loaders of the filters that this flow uses.
    llvm::SmallVector<CbldWtOp, 4> loaders;
    for (auto loader : block.getOps<CbldWtOp>()) {
      mlir::Operation* const user = GetFirstUser(loader);
      if (user && user->getBlock() == &block) loaders.push_back(loader);
    }
    if (!LoadsManyWeights(flow, loaders)) continue;

    // Depthwise filters, and filters that the network computes, aren't loaded early.
    for (CbldWtOp loader : loaders) {
      if (GetConvolution(loader).getMode() != ConvMode::Dw && !IsWeightNonConstant(loader)) {
        SetFlag(loader, annotations::WgtEarlyStart);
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
