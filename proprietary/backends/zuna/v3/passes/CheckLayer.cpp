#include "proprietary/backends/zuna/v3/passes/CheckLayer.h"

#include "proprietary/backends/zuna/v3/conversion/QIRToZUNAPass.h"
#include "proprietary/backends/zuna/v3/dialect/Queries.h"
#include "proprietary/backends/zuna/v3/flows/FlowTiles.h"
#include "qir/mlir/MLIRImportVisitor.h"

namespace quiren::zuna::V3_0 {
namespace {

// Replaces the arguments of the function by `zuna.input_tensor` operations, which own the memory of
// these tensors.
void ReplaceArguments(mlir::func::FuncOp function) {
  mlir::OpBuilder builder(&function.getBody());
  for (mlir::BlockArgument argument : function.getArguments()) {
    auto input = builder.create<mlir::zuna::V3_0::InputTensorOp>(
        function.getLoc(), mlir::cast<mlir::qir::ShapeType>(argument.getType()).NormalizeTo4D(),
        mlir::qir::IOLinkAttr::get(function.getContext(),
                                   qir::IOLink(0, argument.getArgNumber(), /*frontend=*/true)));
    argument.replaceAllUsesWith(input);
  }
}

}  // namespace

// Returns why the accelerator can't run the layer, or an empty text if it can. To find out,
// converts the layer to flows, that is, to blocks of operations for ZUNA's engines, and searches
// for tiles in which each flow fits on the chip.
std::string_view CheckLayer(mlir::MLIRContext& context, const qir::Layer& layer) {
  // The conversion reports an error if it can't convert the layer. Here, that is an answer and not
  // an error, so it isn't logged.
  const mlir::ScopedDiagnosticHandler ignoreErrors(&context, [](mlir::Diagnostic&) {});
  auto module = qir::ImportLayer(context, layer);
  if (!module || failed(ConvertQIRToZUNA(*module, {}))) return "cannot convert to legal operation";

  // Search for tiles of each flow by itself. The first ones that fit are enough.
  FlowTiles tiles({.maxSteps = 1});
  for (auto function : module->getOps<mlir::func::FuncOp>()) {
    ReplaceArguments(function);
    for (mlir::Block& block : function) {
      if (!mlir::zuna::V3_0::GetFlow(block)) continue;
      tiles.Reset();
      if (PushStep(tiles, block) != StepStatus::Joined) return "cannot tile the layer";
      if (!MinimalTileSearch(tiles.context, /*firstFit=*/true))
        return "cannot fit on internal buffers";
    }
  }
  return {};
}

}  // namespace quiren::zuna::V3_0
