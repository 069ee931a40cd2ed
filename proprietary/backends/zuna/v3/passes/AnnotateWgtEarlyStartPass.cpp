#include "proprietary/backends/zuna/v3/dialect/Queries.h"
#include "proprietary/backends/zuna/v3/passes/FlowBlocks.h"
#include "proprietary/backends/zuna/v3/passes/FunctionPass.h"

namespace quiren::zuna::V3_0 {
namespace {

using namespace mlir::zuna::V3_0;

// Returns the operations in `block` that load a filter for an operation of the same block.
llvm::SmallVector<CbldWtOp, 4> FindFilterLoaders(mlir::Block& block) {
  llvm::SmallVector<CbldWtOp, 4> loaders;
  for (auto loader : block.getOps<CbldWtOp>()) {
    mlir::Operation* const user = GetFirstUser(loader);
    if (user && user->getBlock() == &block) loaders.push_back(loader);
  }
  return loaders;
}

// Returns whether a flow's filters should be loaded before the flow begins. They should if there
// are several filters, or if there is a fully connected layer. They should also if there is a
// plain convolution whose image is cut into tiles, and the tiles go through the whole image before
// they go on to the next channels.
bool ShouldLoadFiltersEarly(FlowIndicatorOp flow, llvm::ArrayRef<CbldWtOp> loaders) {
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

// Returns whether a filter may be loaded before its flow begins. This excludes filters that
// aren't constant, since they may not be complete by then, and those of depthwise convolutions,
// which are always loaded with their flow.
bool CanLoadEarly(CbldWtOp loader) {
  const bool isDepthwise = GetConvolution(loader).getMode() == ConvMode::Dw;
  const bool isComputed = IsWeightNonConstant(loader);
  return !isDepthwise && !isComputed;
}

// Annotates the loaders of filters that may be loaded before their flow begins. A flow is what the
// engines do for one or several layers.
mlir::LogicalResult AnnotateEarlyStart(mlir::func::FuncOp function) {
  for (mlir::Block& block : function) {
    FlowIndicatorOp flow = GetFlow(block);
    if (!flow) continue;

    const auto loaders = FindFilterLoaders(block);
    if (!ShouldLoadFiltersEarly(flow, loaders)) continue;  // depends on the flow's layers and tiles
    for (CbldWtOp loader : loaders) {
      if (CanLoadEarly(loader)) SetFlag(loader, annotations::WgtEarlyStart);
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
