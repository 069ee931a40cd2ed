#include "proprietary/backends/zuna/v3/passes/CheckLayer.h"

#include "proprietary/backends/zuna/v3/conversion/QIRToZUNAPass.h"
#include "proprietary/backends/zuna/v3/dialect/Queries.h"
#include "proprietary/backends/zuna/v3/flows/FlowTiles.h"
#include "qir/mlir/MLIRImportVisitor.h"

namespace quiren::zuna::V3_0 {
namespace {

// Arguments of the function lie in memory, like inputs of a graph.
void MakeInputs(mlir::func::FuncOp function) {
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

std::string_view CheckLayer(mlir::MLIRContext& context, const qir::Layer& layer) {
  // That a layer can't be converted is an answer, not an error.
  const mlir::ScopedDiagnosticHandler quiet(&context, [](mlir::Diagnostic&) {});
  auto module = qir::ImportLayer(context, layer);
  if (!module || failed(ConvertQIRToZUNA(*module, {}))) return "cannot convert to legal operation";
  FlowTiles tiles({.maxSteps = 1});
  for (auto function : module->getOps<mlir::func::FuncOp>()) {
    MakeInputs(function);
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
