#include "proprietary/backends/zuna/v3/dialect/Ops.h"
#include "proprietary/backends/zuna/v3/passes/FunctionPass.h"

namespace quiren::zuna::V3_0 {
namespace {

using mlir::qir::IOLinkAttr;
using mlir::qir::ShapeType;

// Replaces the uses of a function's arguments, which are the inputs of the network, by
// `zuna.input_tensor` operations. Later passes expect that an operation owns the memory of each
// tensor.
mlir::LogicalResult ReplaceArguments(mlir::func::FuncOp function) {
  auto builder = mlir::OpBuilder::atBlockBegin(&function.front());
  for (mlir::BlockArgument argument : function.getArguments()) {
    const auto type = mlir::dyn_cast<ShapeType>(argument.getType());
    if (!type) continue;  // isn't a tensor, so it has no memory
    const uint32_t index = argument.getArgNumber();
    const auto link = function.getArgAttrOfType<IOLinkAttr>(index, "qir.link");
    if (!link) return function.emitError("argument #") << index << " has no link to an input";
    // Engines only know tensors with the axes N, H, W and C.
    argument.replaceAllUsesWith(builder.create<mlir::zuna::V3_0::InputTensorOp>(
        function.getLoc(), type.NormalizeTo4D(), link));
  }
  return mlir::success();
}

}  // namespace

std::unique_ptr<mlir::Pass> CreateLegalizeZUNAPass() {
  return std::make_unique<FunctionPass>("(anonymous namespace)::LegalizeZUNAPass",
                                        ReplaceArguments);
}

}  // namespace quiren::zuna::V3_0
