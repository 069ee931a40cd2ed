#include "proprietary/backends/zuna/v3/passes/FlowBlocks.h"

namespace quiren::zuna::V3_0 {

using namespace mlir::zuna::V3_0;

// Moves `first` and all operations behind it to a new block, which runs right after the old one.
// Returns the new block. If the old block was a flow, the new block is the flow from now on,
// because the `zuna.flow_indicator` that marks a flow has moved there.
mlir::Block& SplitFlowBlock(mlir::Operation& first) {
  mlir::Block* const block = first.getBlock();
  mlir::Block* const rest = block->splitBlock(&first);
  mlir::OpBuilder::atBlockEnd(block).create<BranchOp>(first.getLoc(), rest);
  // If `block` was a flow, its last operation, the `zuna.flow_indicator`, has moved to `rest`.
  // Successor 0 of a `zuna.flow_indicator` must be the block in which it stands.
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

// Returns the steps for a view that has every element of a tensor. With greater steps, a view
// leaves out elements.
static mlir::qir::NNMultiplierAttr EveryElement(mlir::OpBuilder& builder) {
  return mlir::qir::NNMultiplierAttr::get(builder.getContext(), {1, 1, 1});
}

TensorLoadViewOp TakePart(mlir::OpBuilder& builder, mlir::Location location, mlir::Type type,
                          mlir::Value tensor, uint32_t firstChannel) {
  constexpr mlir::UnitAttr kNoTranspose;  // doesn't exchange rows and columns
  const auto offset = mlir::qir::NNTesseractAttr::get(builder.getContext(), {.c = firstChannel});
  return builder.create<TensorLoadViewOp>(location, type, tensor, EveryElement(builder), offset,
                                          kNoTranspose);
}

TensorStoreViewOp PlacePart(mlir::OpBuilder& builder, mlir::Location location, mlir::Type type,
                            mlir::Value part, uint32_t firstChannel) {
  const auto offset = mlir::qir::NNTesseractAttr::get(builder.getContext(), {.c = firstChannel});
  return builder.create<TensorStoreViewOp>(location, type, part, EveryElement(builder), offset);
}

namespace {

// The number of channels that a flow can copy. The fields of commands hold up to 65,535, and this
// is the largest multiple of 16 below that.
constexpr uint32_t kMaxChannels = 65'520;

// Creates operations that describe a copy of `tensor` in parts of up to kMaxChannels channels. They
// copy nothing themselves: CopyPartsBefore then inserts a flow for each part, which copies it.
TensorMergeOp DescribeCopyInParts(mlir::OpBuilder& builder, mlir::Location location,
                                  mlir::Value tensor) {
  qir::Shape partShape = mlir::qir::GetValueShape(tensor);
  const uint32_t channels = partShape.Back();
  llvm::SmallVector<mlir::Value> parts;
  for (uint32_t firstChannel = 0; firstChannel < channels; firstChannel += kMaxChannels) {
    partShape[qir::Dimensions::C] = std::min(kMaxChannels, channels - firstChannel);
    const auto partType = mlir::qir::ShapeType::get(builder.getContext(), partShape);
    // Describe where the part lies in `tensor`.
    mlir::Value partOfTensor = TakePart(builder, location, partType, tensor, firstChannel);
    // In the copy of `tensor`, this part also begins at the channel `firstChannel`.
    const mlir::Type copyType = tensor.getType();
    mlir::Value partOfCopy = PlacePart(builder, location, copyType, partOfTensor, firstChannel);
    parts.push_back(partOfCopy);
  }
  return builder.create<TensorMergeOp>(location, tensor.getType(), parts);
}

// Creates a flow that copies `tensor`: the flow loads the tensor to the share buffer on the chip,
// and stores it elsewhere in memory. Inserts the flow between the blocks `before` and `after`,
// which have followed each other until now. Returns the operation that stores the copy.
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

// Lets `operand` read a copy of its tensor. Inserts a flow that makes this copy right before the
// operation `position`. If `position` is in a flow, it must be the first operation there. Returns
// the operation that stores the copy.
SteOp CopyBefore(mlir::Operation& position, mlir::OpOperand& operand) {
  mlir::Block* const before = position.getBlock();
  mlir::Block& after = SplitFlowBlock(position);
  SteOp store = CreateCopyFlow(*before, after, operand.getOwner()->getLoc(), operand.get());
  operand.set(store);
  return store;
}

// Lets `operand` read a copy of its tensor, which has too many channels for one flow. So several
// flows before `position` copy a part each. Returns the operation whose result is the whole copy.
TensorMergeOp CopyPartsBefore(mlir::Operation& position, mlir::OpOperand& operand) {
  mlir::OpBuilder builder(EndBlockBefore(position).getTerminator());
  TensorMergeOp copy = DescribeCopyInParts(builder, operand.getOwner()->getLoc(), operand.get());
  for (mlir::Value part : copy.getInputs()) {
    mlir::Operation* const view = part.getDefiningOp();
    CopyBefore(*view, view->getOpOperand(0));
  }
  operand.set(copy);
  return copy;
}

}  // namespace

// Inserts flows that copy the tensor of `operand`, and lets `operand` read the copy. A flow is a
// block whose operations run on ZUNA's engines. Returns the operation whose result is the copy, or
// nullptr if the tensor is computed in the same flow that reads it.
mlir::Operation* InsertDMAFlow(mlir::OpOperand& operand) {
  mlir::Operation* const reader = operand.getOwner();
  mlir::Block* const block = reader->getBlock();
  const bool isFlow = GetFlow(*block) != nullptr;
  if (isFlow && operand.get().getParentBlock() == block) {
    reader->emitError("needs a copy of what its own flow makes");
    return nullptr;
  }

  // The new flows come right before `position`. No flow can run in the middle of another one. So if
  // the reader is in a flow, `position` is the first operation of that flow.
  mlir::Operation& position = isFlow ? block->front() : *reader;
  const uint32_t channels = mlir::qir::GetValueShape(operand.get()).Back();
  const bool fitsOneFlow = channels <= kMaxChannels;  // its commands have 16 bits for the number
  if (fitsOneFlow) return CopyBefore(position, operand);
  return CopyPartsBefore(position, operand);
}

}  // namespace quiren::zuna::V3_0
