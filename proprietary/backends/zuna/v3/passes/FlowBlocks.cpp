#include "proprietary/backends/zuna/v3/passes/FlowBlocks.h"

namespace quiren::zuna::V3_0 {

using namespace mlir::zuna::V3_0;

mlir::Block& SplitFlowBlock(mlir::Operation& first) {
  mlir::Block* const block = first.getBlock();
  mlir::Block* const rest = block->splitBlock(&first);
  mlir::OpBuilder::atBlockEnd(block).create<BranchOp>(first.getLoc(), rest);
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

// Engines count up to 65,535 channels.
constexpr uint32_t kMostChannels = 65'520;

// The tensor as windows, each of which is a part of the result. A copy of the windows is one of the
// tensor.
TensorMergeOp CutChannels(mlir::OpBuilder& builder, mlir::Location location, mlir::Value tensor) {
  const qir::Shape& whole = mlir::qir::GetValueShape(tensor);
  llvm::SmallVector<mlir::Value> parts;
  for (uint32_t first = 0; first < whole.Back(); first += kMostChannels) {
    qir::Shape part = whole;
    part[qir::Dimensions::C] = std::min(kMostChannels, whole.Back() - first);
    const auto offset = mlir::qir::NNTesseractAttr::get(builder.getContext(), {.c = first});
    const auto one = mlir::qir::NNMultiplierAttr::get(builder.getContext(), {1, 1, 1});
    auto window = builder.create<TensorLoadViewOp>(
        location, mlir::qir::ShapeType::get(builder.getContext(), part), tensor, one, offset,
        nullptr);
    parts.push_back(
        builder.create<TensorStoreViewOp>(location, tensor.getType(), window, one, offset));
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

  if (mlir::qir::GetValueShape(value).Back() > kMostChannels) {
    mlir::OpBuilder builder(block->getTerminator());
    TensorMergeOp merged = CutChannels(builder, reader->getLoc(), value);
    for (mlir::Value part : merged.getInputs())
      InsertDMAFlow(part.getDefiningOp()->getOpOperand(0));
    operand.set(merged);
    return merged;
  }

  mlir::OpBuilder builder(reader->getContext());
  mlir::Block* const copy = builder.createBlock(&rest);
  block->getTerminator()->setSuccessor(copy, 0);
  const mlir::Location location = reader->getLoc();
  auto load = builder.create<SbldAct1Op>(location, builder.create<SbldCfgOp>(location), value);
  auto store = builder.create<SteOp>(location, value.getType(), load);
  builder.create<FlowIndicatorOp>(location, uint8_t{0}, copy, &rest);
  operand.set(store);
  return store;
}

}  // namespace quiren::zuna::V3_0
