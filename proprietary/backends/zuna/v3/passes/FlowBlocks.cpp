#include "proprietary/backends/zuna/v3/passes/FlowBlocks.h"

namespace quiren::zuna::V3_0 {

using namespace mlir::zuna::V3_0;

mlir::Block& SplitFlowBlock(mlir::Operation& first) {
  mlir::Block* const block = first.getBlock();
  mlir::Block* const rest = block->splitBlock(&first);
  mlir::OpBuilder::atBlockEnd(block).create<BranchOp>(first.getLoc(), rest);
  // Successor 0 of a `zuna.flow_indicator` is its own block.
  if (FlowIndicatorOp flow = GetFlow(*rest)) flow->setSuccessor(rest, 0);
  return *rest;
}

void CleanUpBlocks(mlir::func::FuncOp function) {
  for (mlir::Block& block : llvm::make_early_inc_range(llvm::drop_begin(function))) {
    mlir::Operation& first = block.front();
    if (!mlir::isa<BranchOp, FlowIndicatorOp>(first)) continue;
    mlir::Block* const next = first.getSuccessors().back();
    first.erase();
    block.replaceAllUsesWith(next);
    block.erase();
  }
}

namespace {

// How many channels a flow can copy: the fields of commands hold up to 65,535, and this is the
// largest multiple of 16 below that.
constexpr uint32_t kMaxChannels = 65'520;

// Cuts a tensor into parts with at most kMaxChannels channels, and puts these together again.
// So a copy of all parts is a copy of the tensor.
TensorMergeOp CutChannels(mlir::OpBuilder& builder, mlir::Location location, mlir::Value tensor) {
  const qir::Shape& whole = mlir::qir::GetValueShape(tensor);
  llvm::SmallVector<mlir::Value> parts;
  for (uint32_t first = 0; first < whole.Back(); first += kMaxChannels) {
    qir::Shape part = whole;
    part[qir::Dimensions::C] = std::min(kMaxChannels, whole.Back() - first);
    const auto offset = mlir::qir::NNTesseractAttr::get(builder.getContext(), {.c = first});
    const auto everyElement = mlir::qir::NNMultiplierAttr::get(builder.getContext(), {1, 1, 1});
    auto window = builder.create<TensorLoadViewOp>(
        location, mlir::qir::ShapeType::get(builder.getContext(), part), tensor, everyElement,
        offset, /*HWTnps=*/nullptr);
    parts.push_back(builder.create<TensorStoreViewOp>(location, tensor.getType(), window,
                                                      everyElement, offset));
  }
  return builder.create<TensorMergeOp>(location, tensor.getType(), parts);
}

}  // namespace

mlir::Operation* InsertDMAFlow(mlir::OpOperand& operand) {
  mlir::Operation* const reader = operand.getOwner();
  mlir::Block* const block = reader->getBlock();
  mlir::Value value = operand.get();
  const bool isFlow = GetFlow(*block) != nullptr;
  if (isFlow && value.getParentBlock() == block) {
    reader->emitError("needs a copy of what its own flow makes");
    return nullptr;
  }
  mlir::Block& rest = SplitFlowBlock(isFlow ? block->front() : *reader);

  if (mlir::qir::GetValueShape(value).Back() > kMaxChannels) {
    mlir::OpBuilder builder(block->getTerminator());
    TensorMergeOp merged = CutChannels(builder, reader->getLoc(), value);
    for (mlir::Value part : merged.getInputs()) {
      InsertDMAFlow(part.getDefiningOp()->getOpOperand(0));
    }
    operand.set(merged);
    return merged;
  }

  // A flow that loads the tensor into the share buffer and stores it from there.
  mlir::OpBuilder builder(reader->getContext());
  mlir::Block* const copy = builder.createBlock(&rest);
  block->getTerminator()->setSuccessor(copy, 0);
  const mlir::Location location = reader->getLoc();
  auto load = builder.create<SbldAct1Op>(location, builder.create<SbldCfgOp>(location), value);
  auto store = builder.create<SteOp>(location, value.getType(), load);
  builder.create<FlowIndicatorOp>(location, /*coreId=*/uint8_t{0}, copy, &rest);
  operand.set(store);
  return store;
}

}  // namespace quiren::zuna::V3_0
