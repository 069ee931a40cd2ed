#include <mlir/IR/BuiltinOps.h>

#include "mlir/zuna/Ops.h"
#include "proprietary/backends/zuna/v3/passes/Passes.h"

namespace quiren::zuna::V3_0 {
namespace {

using mlir::qir::IOLinkAttr;
using mlir::qir::ShapeType;

class LegalizeZUNAPass
    : public mlir::PassWrapper<LegalizeZUNAPass, mlir::OperationPass<mlir::FuncOp>> {
 public:
  llvm::StringRef getName() const override { return "(anonymous namespace)::LegalizeZUNAPass"; }

  void runOnOperation() override {
    mlir::FuncOp function = getOperation();
    if (function.isExternal()) return;
    auto builder = mlir::OpBuilder::atBlockBegin(&function.front());
    for (mlir::BlockArgument argument : function.getArguments()) {
      const auto type = argument.getType().dyn_cast<ShapeType>();
      if (!type) continue;
      const uint32_t index = argument.getArgNumber();
      const auto link = function.getArgAttrOfType<IOLinkAttr>(index, "qir.link");
      if (!link) {
        function.emitError("argument #") << index << " has no link to an input";
        return signalPassFailure();
      }
      // Engines know pictures alone.
      argument.replaceAllUsesWith(builder.create<mlir::zuna::V3_0::InputTensorOp>(
          function.getLoc(), type.NormalizeTo4D(), link));
    }
  }
};

}  // namespace

std::unique_ptr<mlir::Pass> CreateLegalizeZUNAPass() {
  return std::make_unique<LegalizeZUNAPass>();
}

}  // namespace quiren::zuna::V3_0
