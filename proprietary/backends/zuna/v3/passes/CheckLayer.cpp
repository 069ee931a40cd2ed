#include "proprietary/backends/zuna/v3/passes/CheckLayer.h"

#include "proprietary/backends/zuna/v3/conversion/QIRToZUNAPass.h"
#include "proprietary/backends/zuna/v3/dialect/Queries.h"
#include "proprietary/backends/zuna/v3/flows/FlowTiles.h"
#include "qir/mlir/MLIRImportVisitor.h"

namespace quiren::zuna::V3_0 {
namespace {

// Replaces the arguments of the function by `zuna.input_tensor` operations, which own the memory of
// these tensors.
void ReplaceArgumentsByInputTensors(mlir::func::FuncOp function) {
  mlir::OpBuilder builder(&function.getBody());
  for (mlir::BlockArgument argument : function.getArguments()) {
    auto input = builder.create<mlir::zuna::V3_0::InputTensorOp>(
        function.getLoc(), mlir::cast<mlir::qir::ShapeType>(argument.getType()).NormalizeTo4D(),
        mlir::qir::IOLinkAttr::get(function.getContext(),
                                   qir::IOLink(0, argument.getArgNumber(), /*frontend=*/true)));
    argument.replaceAllUsesWith(input);
  }
}

// Returns why there are no tiles in which the flow fits on the chip, or an empty text if there are.
std::string_view CheckFlow(mlir::Block& flow) {
  FlowTiles tiles({.maxSteps = 1});  // searches tiles for this flow alone
  if (PushStep(tiles, flow) != StepStatus::Joined) return "cannot tile the layer";
  const bool fits = MinimalTileSearch(tiles.context, /*firstFit=*/true);
  return fits ? "" : "cannot fit on internal buffers";
}

// Returns why one of the module's flows doesn't fit on the chip, or an empty text if all fit. A
// flow is what the engines do for a layer, from loading its input to storing its result.
std::string_view CheckFlows(mlir::ModuleOp module) {
  for (auto function : module.getOps<mlir::func::FuncOp>()) {
    // The check expects that an operation owns the memory of each tensor.
    ReplaceArgumentsByInputTensors(function);
    for (mlir::Block& block : function) {
      if (!mlir::zuna::V3_0::GetFlow(block)) continue;  // has no operations for engines
      const std::string_view problem = CheckFlow(block);
      if (!problem.empty()) return problem;
    }
  }
  return {};
}

}  // namespace

// Returns why the accelerator can't run the layer, or an empty text if it can.
std::string_view CheckLayer(mlir::MLIRContext& context, const qir::Layer& layer) {
  // A layer that can't be converted is no error here, so nothing is logged.
  const mlir::ScopedDiagnosticHandler ignoreErrors(&context, [](mlir::Diagnostic&) {});
  auto module = qir::ImportLayer(context, layer);
  if (!module || failed(ConvertQIRToZUNA(*module, {}))) return "cannot convert to legal operation";
  return CheckFlows(*module);
}

}  // namespace quiren::zuna::V3_0
