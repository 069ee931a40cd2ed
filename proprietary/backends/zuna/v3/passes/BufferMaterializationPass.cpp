#include <llvm/ADT/MapVector.h>

#include "proprietary/backends/zuna/ElementSize.h"
#include "proprietary/backends/zuna/v3/dialect/Queries.h"
#include "proprietary/backends/zuna/v3/engines/BufferAnalysis.h"
#include "proprietary/backends/zuna/v3/passes/ChannelModes.h"
#include "proprietary/backends/zuna/v3/passes/FlowBlocks.h"
#include "proprietary/backends/zuna/v3/passes/FunctionPass.h"

namespace quiren::zuna::V3_0 {
namespace {

using namespace mlir::zuna::V3_0;
using mlir::LogicalResult;
using mlir::Operation;
using mlir::OpOperand;
using mlir::Value;
using mlir::func::FuncOp;
using Dimensions = qir::Dimensions;

// The operations that decide where a certain tensor lies in memory. There can be several: for
// instance, one operation takes the tensor out of a larger tensor, and another operation makes it a
// part of yet another tensor.
struct PlaceDeciders {
  // Whether the tensor's defining operation decides where the tensor lies.
  bool includesProducer = false;
  // The operands by which all other deciding operations read the tensor. For example, an operation
  // can make the tensor a part of a larger tensor. The tensor must then lie inside of the larger
  // tensor's memory.
  llvm::SmallVector<OpOperand*, 2> readers;
};

// Finds the operations that decide where tensors lie in memory. An operation can decide this for
// tensors that it reads, or for its result.
llvm::MapVector<Value, PlaceDeciders> FindPlaceDeciders(FuncOp function) {
  llvm::MapVector<Value, PlaceDeciders> deciders;
  function.walk([&](Operation* op) {
    // An operation that makes its operand a part of a larger tensor decides where the operand lies.
    for (OpOperand& operand : op->getOpOperands()) {
      const Value tensor = operand.get();
      if (IsTensor(tensor) && DecidesPlace(op, tensor))
        deciders[tensor].readers.push_back(&operand);
    }
    // An operation can also decide where its own result lies. For example, if it takes a part of a
    // larger tensor, its result lies inside of that tensor's memory.
    for (Value result : op->getResults()) {
      if (IsTensor(result) && DecidesPlace(op, result)) deciders[result].includesProducer = true;
    }
  });
  return deciders;
}

// Returns the reader in `deciders` that may decide where `tensor` lies in memory. All other readers
// in `deciders` will get copies. Returns nullptr if the tensor's defining operation decides where
// the tensor lies.
const OpOperand* ChooseReader(Value tensor, const PlaceDeciders& deciders) {
  if (deciders.includesProducer) return nullptr;
  for (const OpOperand* reader : deciders.readers) {
    const bool isWholeBuffer =
        mlir::cast<TensorViewInterface>(reader->getOwner()).getSource() == tensor;
    if (isWholeBuffer) return reader;
  }
  return deciders.readers.front();
}

// Makes sure that a single operation decides where each tensor lies in memory. If several
// operations would decide, for instance because each makes the tensor a part of a larger one, all
// but one of them get copies of the tensor.
LogicalResult CopyTensorsWithSeveralBuffers(FuncOp function) {
  for (const auto& [tensor, deciders] : FindPlaceDeciders(function)) {
    const OpOperand* const chosen = ChooseReader(tensor, deciders);
    for (OpOperand* reader : deciders.readers) {
      if (reader != chosen && !InsertDMAFlow(*reader)) return mlir::failure();
    }
  }
  return mlir::success();
}

//===-- Channel modes of buffers --===//

// Gives the buffer of a tensor a channel mode if it has none. The mode tells how much room a pixel
// takes there (see BufferPitch.h). Returns false if the buffer has another mode.
bool SetBufferCMode(Value tensor, uint32_t mode) {
  DramBufferInterface owner = WalkToInterfaceOp(tensor);
  if (!owner->hasAttr(annotations::BufferCMode))
    SetAnnotations(owner, {{annotations::BufferCMode, mode}});
  return owner.getBufferCMode() == mode;
}

// Removes an annotation about channel modes from all operations. Returns the operations that had
// the annotation, each with its mode.
llvm::SmallVector<std::pair<Operation*, uint32_t>> TakeAnnotations(
    FuncOp function, const IntegerAnnotation& annotation) {
  llvm::SmallVector<std::pair<Operation*, uint32_t>> modes;
  function.walk([&](Operation* op) {
    if (op->hasAttr(annotation)) modes.emplace_back(op, GetIntAttr(op, annotation));
  });
  for (const auto& [op, mode] : modes) op->removeAttr(annotation);
  return modes;
}

// Gives the buffer of `result` the channel mode `mode`, which tells how much room a pixel takes
// there. `result` can lie in the buffer of a later operation, for example as a part of a larger
// tensor. If this buffer already has another mode, the later operation gets a copy of `result`, and
// `result` gets a buffer of its own.
LogicalResult SetModeOfResult(Value result, uint32_t mode) {
  if (SetBufferCMode(result, mode)) return mlir::success();
  for (OpOperand& use : llvm::make_early_inc_range(result.getUses())) {
    if (DecidesPlace(use.getOwner(), result) && !InsertDMAFlow(use)) return mlir::failure();
  }
  // Now the result lies in a buffer of its own, so set the mode of this buffer.
  SetBufferCMode(result, mode);
  return mlir::success();
}

// Gives the buffer of an operand the channel mode `mode`, which tells how much room a pixel takes
// there. If the buffer already has another mode, the operation reads a copy instead.
LogicalResult SetModeOfOperand(OpOperand& operand, uint32_t mode) {
  if (SetBufferCMode(operand.get(), mode)) return mlir::success();
  if (!InsertDMAFlow(operand)) return mlir::failure();
  const Value copy = operand.get();  // the operation reads it now
  SetBufferCMode(copy, mode);
  return mlir::success();
}

LogicalResult SetModeOfAllResults(Operation* op, uint32_t mode) {
  for (Value result : llvm::make_filter_range(op->getResults(), IsTensor)) {
    if (failed(SetModeOfResult(result, mode))) return mlir::failure();
  }
  return mlir::success();
}

LogicalResult SetModeOfAllOperands(Operation* op, uint32_t mode) {
  // FilterRepackingPass will write constant filters in a layout of its own.
  auto filterLoader = mlir::dyn_cast<CbldWtOp>(op);
  if (filterLoader && !IsWeightNonConstant(filterLoader)) return mlir::success();
  for (OpOperand& operand : op->getOpOperands()) {
    if (IsTensor(operand.get()) && failed(SetModeOfOperand(operand, mode))) return mlir::failure();
  }
  return mlir::success();
}

// Gives buffers the channel modes that operations require for their results and operands. A mode
// tells how much room a pixel takes in memory.
LogicalResult SetRequiredModes(FuncOp function) {
  const auto modes = TakeAnnotations(function, annotations::BufferCModeRequirement);
  for (const auto& [op, mode] : modes) {
    if (failed(SetModeOfAllResults(op, mode))) return mlir::failure();
  }
  for (const auto& [op, mode] : modes) {
    if (failed(SetModeOfAllOperands(op, mode))) return mlir::failure();
  }
  return mlir::success();
}

constexpr uint32_t kUnitBytes = 16;  // engines read and write memory in such units

// Returns whether a filter begins at a multiple of 16 bytes, and its pixels, rows and images lie as
// far apart as in a buffer of its own.
bool LiesAsInOwnBuffer(Value filter) {
  BufferPitch whole, actual;
  InitPitch(whole, filter, kDefaultCMode);
  GetPitch(filter, actual);
  return actual.base * actual.elemBytes % kUnitBytes == 0 && actual.pitchW == whole.pitchW &&
         actual.pitchH == whole.pitchH && actual.pitchN == whole.pitchN;
}

// Lets an operation read a copy of its operand. Returns the copy, or null after an error.
Value ReplaceByCopy(OpOperand& operand) {
  const bool isReplaced = InsertDMAFlow(operand) != nullptr;
  return isReplaced ? operand.get() : Value();
}

// Copies filters that the convolution engine can't read as they lie in memory. For example, a
// filter that isn't constant can be a part of a larger tensor, with other data between its pixels.
// The copy has a buffer of its own.
LogicalResult CopyScatteredFilters(FuncOp function) {
  // First find all filters that must be copied, and copy them afterwards. Each copy adds blocks to
  // the function, which mustn't happen while `walk` goes through it.
  llvm::SmallVector<OpOperand*> scattered;
  function.walk([&](CbldWtOp loader) {
    if (IsWeightNonConstant(loader) && !LiesAsInOwnBuffer(loader.getInput())) {
      scattered.push_back(&loader->getOpOperand(kLoaderInput));
    }
  });

  for (OpOperand* filter : scattered) {
    const Value copy = ReplaceByCopy(*filter);
    if (!copy) return mlir::failure();
    // The engine needs the default channel mode, which fills up each pixel to a multiple of 16
    // bytes. Set it now, before later steps can choose another one for the copy.
    SetBufferCMode(copy, kDefaultCMode);
  }
  return mlir::success();
}

// Gives buffers the channel modes that operations suggest for their operands and results, unless
// the buffers already have a mode. A mode tells how much room a pixel takes in memory.
void SetSuggestedModes(FuncOp function) {
  for (const auto& [op, mode] : TakeAnnotations(function, annotations::BufferCModeSuggestion)) {
    for (Value operand : llvm::make_filter_range(op->getOperands(), IsTensor)) {
      SetBufferCMode(operand, mode);
    }
    for (Value result : llvm::make_filter_range(op->getResults(), IsTensor)) {
      SetBufferCMode(result, mode);
    }
  }
}

// Returns whether each image of a tensor begins at a multiple of 16 bytes if there are no gaps
// between the pixels.
bool AreImagesAligned(const qir::Shape& tensor) {
  const Dimensions dims = NormalizeTo4D(tensor.dims());
  const uint64_t imageElements =
      uint64_t{dims[Dimensions::H]} * dims[Dimensions::W] * dims[Dimensions::C];
  return imageElements % (kUnitBytes / GetElementByteSize(tensor.type)) == 0;
}

// Returns whether the store engine can write its tensor into `output` without gaps between the
// pixels.
bool CanStoreWithoutGaps(Operation* store, OutputTensorOp output) {
  const qir::Shape& stored = mlir::qir::GetValueShape(store->getResult(0));
  const bool hasSeveralImages = NormalizeTo4D(stored.dims())[Dimensions::N] > 1;
  if (hasSeveralImages && !AreImagesAligned(mlir::qir::GetValueShape(output.getInput()))) {
    return false;
  }
  // An interleaved tensor is stored in parts. Between the pixels of one part, there are gaps for
  // the pixels of the other parts.
  const bool isInterleaved = mlir::isa<TnpsConvInterleaveOp>(GetFirstUser(store));
  return !isInterleaved;
}

// Returns whether the pixels of an output of the network can lie in memory without gaps. `store`
// writes the output.
bool CanPackOutput(OutputTensorOp output, Operation* store, const BufferAnalysis& analysis) {
  const bool hasOtherMode = output->hasAttr(annotations::BufferCMode);
  // Layers can't read tensors with the mode kDenseCMode, which leaves no gaps between pixels. So
  // don't use this mode if layers of the network read the output, too.
  const bool isReadByLayers = !output.getInput().hasOneUse();
  if (hasOtherMode || isReadByLayers || !CanStoreWithoutGaps(store, output)) return false;
  // Don't use kDenseCMode either if the tensor possibly begins in the middle of a line of 16 bytes
  // on the chip.
  const bool mayBeginInsideOfLine = analysis.IsShifted(store->getOperand(0));
  return !mayBeginInsideOfLine;
}

// Lets `analysis` find out which tensors on the chip possibly begin in the middle of a line of 16
// bytes, e.g. behind 2 channels that belong to another tensor.
void AnalyzeFlows(FuncOp function, BufferAnalysis& analysis) {
  for (mlir::Block& block : function) {
    if (GetFlow(block)) analysis.Analyze(block);
  }
}

// Returns the output of the network if `op` stores a tensor in the output's memory, or null.
OutputTensorOp FindStoredOutput(Operation* op) {
  const bool storesTensor = mlir::isa<SteOp, SteReshapeOp>(op);
  if (!storesTensor) return {};
  Operation* const bufferOwner = WalkToInterfaceOp(op->getResult(0));
  return mlir::dyn_cast<OutputTensorOp>(bufferOwner);
}

// Lets outputs of the network lie in memory without gaps between their pixels, where that is
// possible. This is the form in which the caller of the network needs them.
void PackOutputs(FuncOp function) {
  BufferAnalysis analysis;  // for CanPackOutput
  AnalyzeFlows(function, analysis);

  llvm::SmallVector<OutputTensorOp> outputs;
  function.walk([&](Operation* op) {
    OutputTensorOp output = FindStoredOutput(op);
    if (output && CanPackOutput(output, op, analysis)) outputs.push_back(output);
  });
  for (OutputTensorOp output : outputs) {
    SetAnnotations(output, {{annotations::BufferCMode, kDenseCMode}});
  }
}

// Returns whether a loader can read tensors with the channel mode 1. Loaders of second operands,
// filters and factors can do this. A loader of first operands can do it only to copy a tensor, that
// is, if the store engine is the next to read the data. Loaders of convolution inputs can't.
bool CanReadSingleCMode(Operation* loader) {
  const bool loadsSecondOperandOrConstants = mlir::isa<SbldAct2Op, CbldWtOp, CfldBnOp>(loader);
  return loadsSecondOperandOrConstants || mlir::isa<SteOp>(GetFirstUser(loader));
}

// Removes the channel mode of the buffer of `tensor` if `loader` can't read tensors with this mode
// (see BufferPitch.h). All loaders can read the modes 4 and 16. Mode 1 is only for tensors with a
// single channel.
void ResetModeIfUnreadable(Operation* loader, Value tensor) {
  DramBufferInterface owner = WalkToInterfaceOp(tensor);
  const uint32_t mode = owner.getBufferCMode();
  if (mode == kNarrowCMode || mode == kDefaultCMode) return;

  const bool hasOneChannel = mlir::qir::GetValueShape(GetBufferRoot(owner)).Back() == 1;
  if (mode == kSingleCMode && hasOneChannel && CanReadSingleCMode(loader)) return;
  owner->removeAttr(annotations::BufferCMode);
}

// Removes the channel mode of a buffer if one of its loaders can't read this mode. The buffer then
// has the mode 16, unless NarrowSmallTensors changes it to 4 later.
void ResetUnreadableModes(FuncOp function) {
  function.walk([](Operation* loader) {
    if (!mlir::isa<CbldActOp, SbldAct1Op, SbldAct2Op, CbldWtOp, CfldBnOp>(loader)) return;

    // A convolution can read two tensors as if they were concatenated.
    const Value tensor = loader->getOperand(kLoaderInput);
    if (auto concat = tensor.getDefiningOp<FusedConcatOp>()) {
      for (Value part : concat->getOperands()) ResetModeIfUnreadable(loader, part);
    } else {
      ResetModeIfUnreadable(loader, tensor);
    }
  });
}

// Returns whether the result of `op` has four axes and at most 4 channels, and doesn't lie in the
// memory of another operation.
bool OwnsNarrowTensor(DramBufferInterface op) {
  if (op->getNumResults() == 0 || !IsTensor(op->getResult(0))) return false;
  const Value tensor = op->getResult(0);
  const qir::Shape& shape = mlir::qir::GetValueShape(tensor);
  if (shape.GetRank() != 4 || shape.Back() > kNarrowCMode) return false;
  DramBufferInterface owner = WalkToInterfaceOp(tensor);
  return !owner || owner == op;
}

// Lets the pixels of tensors with at most 4 channels take less room in memory, unless their buffers
// already have a channel mode.
void NarrowSmallTensors(FuncOp function) {
  function.walk([](DramBufferInterface buffer) {
    const bool hasMode = buffer->hasAttr(annotations::BufferCMode);
    if (!hasMode && OwnsNarrowTensor(buffer)) {
      SetAnnotations(buffer, {{annotations::BufferCMode, kNarrowCMode}});
    }
  });
}

// Annotates the loaders that copy tensors to the share buffer on the chip with the channel mode of
// their blocks there, unless they already have one. The mode is 4 if neighbouring pixels lie at
// most 4 elements apart in memory, and otherwise 16.
void SetBlockModes(FuncOp function) {
  function.walk([](Operation* loader) {
    if (!mlir::isa<SbldAct1Op, SbldAct2Op>(loader)) return;
    if (loader->hasAttr(annotations::BlockCModeRequirement)) return;
    const bool isNarrow = std::abs(GetInputPitch(loader).pitchW) <= kNarrowCMode;
    const uint32_t mode = isNarrow ? kNarrowCMode : kDefaultCMode;
    SetAnnotations(loader, {{annotations::BlockCModeRequirement, mode}});
  });
}

// Gives buffers the channel modes that operations need. The first step that gives a buffer a mode
// normally decides, so modes that are only suggested come later.
LogicalResult SetModesForOperations(FuncOp function, uint32_t level) {
  if (failed(SetRequiredModes(function))) return mlir::failure();
  if (failed(CopyScatteredFilters(function))) return mlir::failure();
  SetSuggestedModes(function);
  if (level >= 2) PackOutputs(function);
  ResetUnreadableModes(function);
  return mlir::success();
}

// Gives each tensor one buffer in memory, and each buffer a channel mode, which tells how much room
// a pixel takes there. In the second run, buffers keep their modes.
LogicalResult MaterializeBuffers(FuncOp function, uint32_t level, bool isSecondRun) {
  if (failed(CopyTensorsWithSeveralBuffers(function))) return mlir::failure();
  if (!isSecondRun && failed(SetModesForOperations(function, level))) return mlir::failure();
  if (level >= 1) NarrowSmallTensors(function);
  if (level >= 2) SetBlockModes(function);
  return mlir::success();
}

}  // namespace

std::unique_ptr<mlir::Pass> CreateBufferMaterializationPass(uint32_t level, bool isSecondRun) {
  return std::make_unique<FunctionPass>(
      "(anonymous namespace)::BufferMaterializationPass",
      [=](FuncOp function) { return MaterializeBuffers(function, level, isSecondRun); });
}

}  // namespace quiren::zuna::V3_0
