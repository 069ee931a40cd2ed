#include "proprietary/backends/zuna/v3/conversion/QIRToZUNAPass.h"

#include <mlir/IR/BuiltinDialect.h>

#include "proprietary/backends/zuna/v3/conversion/Lowerings.h"
#include "qir/mlir/Dialect.h"

namespace quiren::zuna::V3_0 {
namespace {

// Returns whether the tensors of a layer may have this type. A tensor must have an NHWC view, known
// extents and at least one element. Its elements must have a size, which those of type Raw lack.
bool IsSupportedTensor(mlir::Type type) {
  const qir::Shape& shape = mlir::cast<ShapeType>(type).getShape();
  const auto dims = TryNormalizeTo4D(shape);
  return dims && !dims->IsDynamic() && dims->GetNumElements64().value_or(0) != 0 &&
         GetDataTypeSize(shape.type) != 0;
}

// Lets MLIR call the lowering of one kind of layer.
class LayerPattern : public mlir::ConversionPattern {
 public:
  LayerPattern(llvm::StringRef layer, mlir::MLIRContext* context, Lowering lowering,
               std::shared_ptr<const ConversionOptions> options)
      : ConversionPattern(layer, /*benefit=*/1, context),
        lowering_(std::move(lowering)),
        options_(std::move(options)) {}

  LogicalResult matchAndRewrite(mlir::Operation* layer, ArrayRef<Value> operands,
                                mlir::ConversionPatternRewriter& rewriter) const override {
    if (!llvm::all_of(layer->getOperandTypes(), IsSupportedTensor) ||
        !llvm::all_of(layer->getResultTypes(), IsSupportedTensor)) {
      return mlir::failure();
    }
    LoweringContext context(layer, operands, rewriter, *options_);
    return lowering_(context);
  }

 private:
  const Lowering lowering_;
  const std::shared_ptr<const ConversionOptions> options_;
};

class QIRToZUNAPass : public mlir::PassWrapper<QIRToZUNAPass, mlir::OperationPass<mlir::ModuleOp>> {
 public:
  explicit QIRToZUNAPass(const ConversionOptions& options) : options_(options) {}
  llvm::StringRef getName() const override { return "(anonymous namespace)::QIRToZUNAPass"; }
  void runOnOperation() override {
    if (failed(ConvertQIRToZUNA(getOperation(), options_))) signalPassFailure();
  }

 private:
  const ConversionOptions options_;
};

// Returns a table of the functions that convert layers into operations for ZUNA's engines, one for
// each kind of layer that can be converted.
const LoweringTable& GetLowerings() {
  // Never destroyed, since other threads may still compile while the process ends.
  static const auto& table = *new auto([] {
    LoweringTable lowerings;
    AddElementWiseLowerings(lowerings);
    AddActivationLowerings(lowerings);
    AddPoolLowerings(lowerings);
    AddViewLowerings(lowerings);
    AddRearrangementLowerings(lowerings);
    AddResizeLowerings(lowerings);
    AddConvolutionLowerings(lowerings);
    AddTransposedConvolutionLowerings(lowerings);
    AddSynchronizationLowerings(lowerings);
    return lowerings;
  }());
  return table;
}

}  // namespace

bool HasLowering(qir::LayerKind kind) {
  llvm::SmallString<64> name("qir.");
  return GetLowerings().Find(name += GetLayerKindName(kind));
}

// Adds MLIR patterns that convert the layers of the module into operations for ZUNA's engines.
// There is one for each kind of layer, which calls the function from GetLowerings that converts it.
void PopulateQIRToZUNAPatterns(mlir::RewritePatternSet& patterns, mlir::ModuleOp module,
                               const ConversionOptions& options) {
  const auto shared = std::make_shared<const ConversionOptions>(options);
  // Add one pattern for each kind of layer that the module contains and that can be converted.
  llvm::SmallDenseSet<mlir::OperationName> seen;
  module.walk([&](mlir::Operation* layer) {
    const mlir::OperationName name = layer->getName();
    if (!seen.insert(name).second) return;
    if (const Lowering* lowering = GetLowerings().Find(name.getStringRef())) {
      patterns.add<LayerPattern>(name.getStringRef(), layer->getContext(), *lowering, shared);
    }
  });
}

// Splits a block behind `terminator`: moves the operations behind `terminator` to a new block,
// `next`, and makes `next` the last successor of `terminator`.
//
// A FlowIndicatorOp has its own block as its first successor. If `next` ends with a
// FlowIndicatorOp, the function sets this successor to `next`, too.
static void SplitBlockBehind(mlir::Operation* terminator) {
  mlir::Block* const next = terminator->getBlock()->splitBlock(terminator->getNextNode());
  if (auto endOfFlow = mlir::dyn_cast<FlowIndicatorOp>(next->getTerminator())) {
    endOfFlow->setSuccessor(next, /*index=*/0);
  }
  terminator->setSuccessor(next, terminator->getNumSuccessors() - 1);
}

// Removes each BranchOp that directly follows a FlowIndicatorOp. SplitIntoFlows will split the
// block behind each BranchOp and each FlowIndicatorOp. Without this function, such a BranchOp would
// then be alone in a block.
static void RemoveNeedlessBranches(mlir::Block& block) {
  for (mlir::Operation& operation : llvm::make_early_inc_range(llvm::reverse(block))) {
    const bool isBehindFlow = mlir::isa_and_nonnull<FlowIndicatorOp>(operation.getPrevNode());
    if (mlir::isa<BranchOp>(operation) && isBehindFlow) operation.erase();
  }
}

// Gives each flow a block of its own. A flow is a chain of operations from loaders to a store. At
// first, `function` has a single block with all flows. A BranchOp stands before each flow, and a
// FlowIndicatorOp at its end. Each of these operations must be the last one of its block, so the
// block is split behind each of them. Between two neighbouring flows, the FlowIndicatorOp is
// enough, and the BranchOp is removed. Afterwards, the blocks are, for example:
//   constants, BranchOp | flow, FlowIndicatorOp | flow, FlowIndicatorOp | views, ...
void SplitIntoFlows(mlir::func::FuncOp function) {
  if (function.isExternal()) return;  // has no block
  RemoveNeedlessBranches(function.front());

  llvm::SmallVector<mlir::Operation*> terminators;
  for (mlir::Operation& operation : function.front().without_terminator()) {
    if (mlir::isa<BranchOp, FlowIndicatorOp>(operation)) terminators.push_back(&operation);
  }

  // Split behind the last terminator first, so that no operation is moved twice.
  for (mlir::Operation* terminator : llvm::reverse(terminators)) SplitBlockBehind(terminator);
}

// Converts all layers, that is, all operations of the `qir` dialect. Fails if one of them can't be
// converted.
LogicalResult ConvertQIRToZUNA(mlir::ModuleOp module, const ConversionOptions& options) {
  mlir::MLIRContext* context = module.getContext();
  mlir::ConversionTarget target(*context);
  target.addLegalDialect<mlir::BuiltinDialect, mlir::func::FuncDialect, ZUNADialect>();
  target.addIllegalDialect<mlir::qir::QIRDialect>();
  mlir::RewritePatternSet patterns(context);
  PopulateQIRToZUNAPatterns(patterns, module, options);
  if (failed(applyFullConversion(module, target, std::move(patterns)))) return mlir::failure();
  for (auto function : module.getOps<mlir::func::FuncOp>()) SplitIntoFlows(function);
  return mlir::success();
}

std::unique_ptr<mlir::Pass> CreateQIRToZUNAPass(const ConversionOptions& options) {
  return std::make_unique<QIRToZUNAPass>(options);
}

}  // namespace quiren::zuna::V3_0
