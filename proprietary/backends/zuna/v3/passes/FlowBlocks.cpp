#include "proprietary/backends/zuna/v3/passes/FlowBlocks.h"

namespace quiren::zuna::V3_0 {

using namespace mlir::zuna::V3_0;

// Moves `first` and all operations behind it to a new block, which runs after the old one. Returns
// the new block. A flow is a block that ends with a `zuna.flow_indicator`. So if the old block was
// a flow, the new one is, and the old one only keeps the operations before `first`.
mlir::Block& SplitFlowBlock(mlir::Operation& first) {
  mlir::Block* const block = first.getBlock();
  mlir::Block* const rest = block->splitBlock(&first);
  mlir::OpBuilder::atBlockEnd(block).create<BranchOp>(first.getLoc(), rest);
  // Successor 0 of a `zuna.flow_indicator` is its own block.
  if (FlowIndicatorOp flow = GetFlow(*rest)) flow->setSuccessor(rest, 0);
  return *rest;
}

// Removes blocks that have no other operation than their last one, which only leads to the next
// block. The function's first and last block stay.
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

// The number of channels that a flow can copy. The fields of commands hold up to 65,535, and this
// is the largest multiple of 16 below that.
constexpr uint32_t kMaxChannels = 65'520;

// Creates views that cut a tensor into parts of up to kMaxChannels channels, and put these parts
// together again. A tensor with more channels can't be copied at once. The caller then inserts
// operations that copy each part.
TensorMergeOp CutChannels(mlir::OpBuilder& builder, mlir::Location location, mlir::Value tensor) {
  const qir::Shape& whole = mlir::qir::GetValueShape(tensor);
  llvm::SmallVector<mlir::Value> parts;
  for (uint32_t first = 0; first < whole.Back(); first += kMaxChannels) {
    qir::Shape part = whole;
    part[qir::Dimensions::C] = std::min(kMaxChannels, whole.Back() - first);
    const auto offset = mlir::qir::NNTesseractAttr::get(builder.getContext(), {.c = first});
    const auto everyElement = mlir::qir::NNMultiplierAttr::get(builder.getContext(), {1, 1, 1});

    // `window` is the part of the tensor. The second view puts it to the same place in the copy.
    auto window = builder.create<TensorLoadViewOp>(
        location, mlir::qir::ShapeType::get(builder.getContext(), part), tensor, everyElement,
        offset, /*HWTnps=*/nullptr);
    parts.push_back(builder.create<TensorStoreViewOp>(location, tensor.getType(), window,
                                                      everyElement, offset));
  }
  return builder.create<TensorMergeOp>(location, tensor.getType(), parts);
}

// Creates a flow that copies a tensor: it loads it to the share buffer on the chip, and stores it
// elsewhere in memory. The flow runs after the block `before`, which has led to `after` so far.
// Returns the store.
SteOp CreateCopyFlow(mlir::Block& before, mlir::Block& after, mlir::Location location,
                     mlir::Value tensor) {
  mlir::OpBuilder builder(location.getContext());
  mlir::Block* const copy = builder.createBlock(&after);
  before.getTerminator()->setSuccessor(copy, 0);
  auto load = builder.create<SbldAct1Op>(location, builder.create<SbldCfgOp>(location), tensor);
  auto store = builder.create<SteOp>(location, tensor.getType(), load);
  builder.create<FlowIndicatorOp>(location, /*coreId=*/uint8_t{0}, copy, &after);
  return store;
}

}  // namespace

// Lets an operation read a copy of its operand. Inserts a flow for that: a block with operations
// that load the tensor onto the chip, and store it elsewhere in memory. Returns the operation that
// owns the memory of the copy. Fails and returns nullptr if the operand comes from the same flow as
// its reader.
mlir::Operation* InsertDMAFlow(mlir::OpOperand& operand) {
  mlir::Operation* const reader = operand.getOwner();
  mlir::Block* const block = reader->getBlock();
  mlir::Value value = operand.get();
  const bool isFlow = GetFlow(*block) != nullptr;
  if (isFlow && value.getParentBlock() == block) {
    reader->emitError("needs a copy of what its own flow makes");
    return nullptr;
  }
  // The copy comes before the reader, or before the whole flow that the reader belongs to.
  mlir::Block& rest = SplitFlowBlock(isFlow ? block->front() : *reader);

  // If the tensor has too many channels for one flow, several flows copy its parts. `merged`
  // consists of views that tell where each part belongs. Each view now gets a copy of its part, so
  // this function calls itself for the view's operand.
  if (mlir::qir::GetValueShape(value).Back() > kMaxChannels) {
    mlir::OpBuilder builder(block->getTerminator());
    TensorMergeOp merged = CutChannels(builder, reader->getLoc(), value);
    for (mlir::Value part : merged.getInputs()) {
      InsertDMAFlow(part.getDefiningOp()->getOpOperand(0));
    }
    operand.set(merged);
    return merged;
  }

  SteOp store = CreateCopyFlow(*block, rest, reader->getLoc(), value);
  operand.set(store);
  return store;
}

}  // namespace quiren::zuna::V3_0
