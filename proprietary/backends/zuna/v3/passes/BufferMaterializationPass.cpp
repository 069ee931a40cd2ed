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

// Makes sure that each tensor lies in one buffer only. Several operations can want a tensor in a
// buffer of their own: the one that computes it, and those that make it a part of a larger tensor.
// One of them gets the tensor itself, and the others get copies.
LogicalResult CopyTensorsWithSeveralBuffers(FuncOp function) {
  // The operations that want a tensor in a buffer of their own.
  struct Holders {
    bool hasProducer = false;  // whether the operation that computes the tensor does
    llvm::SmallVector<OpOperand*, 2> readers;  // the operands of operations that read it
  };
  llvm::MapVector<Value, Holders> tensors;

  // Find out which operations want each tensor. `isViewOf` returns whether an operation decides
  // where a tensor lies in memory.
  function.walk([&](TensorViewInterface view) {
    for (OpOperand& operand : view->getOpOperands()) {
      if (IsTensor(operand.get()) && view.isViewOf(operand.get())) {
        tensors[operand.get()].readers.push_back(&operand);
      }
    }
    for (Value result : view->getResults()) {
      if (IsTensor(result) && view.isViewOf(result)) tensors[result].hasProducer = true;
    }
  });

  // Let one of them have the tensor itself, and insert copies for the others.
  for (auto& entry : tensors) {
    auto& readers = entry.second.readers;
    if (!entry.second.hasProducer) {
      // One of the readers gets the tensor itself, so it leaves the list of those that get a copy.
      // Prefer one for which the tensor is the whole buffer.
      const auto isWhole = [&](OpOperand* reader) {
        return mlir::cast<TensorViewInterface>(reader->getOwner()).getSource() == entry.first;
      };
      const auto owner = llvm::find_if(readers, isWhole);
      readers.erase(owner == readers.end() ? readers.begin() : owner);
    }
    for (OpOperand* reader : readers) {
      if (!InsertDMAFlow(*reader)) return mlir::failure();
    }
  }
  return mlir::success();
}

//===-- Channel modes of buffers --===//

// Gives the buffer of a tensor a channel mode if it has none. Returns false if it has another mode.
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

// Gives buffers the channel modes that operations require for their results and operands. The mode
// tells how much room pixels take in memory. If two operations require different modes for a
// tensor, the first one gets its mode, and the other one gets a copy.
LogicalResult SetRequiredModes(FuncOp function) {
  const auto modes = TakeAnnotations(function, annotations::BufferCModeRequirement);

  // Give the buffers of results their modes first. If a buffer already has another mode, operations
  // that make the result a part of their own buffer get a copy of it.
  for (const auto& [op, mode] : modes) {
    for (Value result : llvm::make_filter_range(op->getResults(), IsTensor)) {
      if (SetBufferCMode(result, mode)) continue;
      for (OpOperand& use : llvm::make_early_inc_range(result.getUses())) {
        auto view = mlir::dyn_cast<TensorViewInterface>(use.getOwner());
        if (view && view.isViewOf(result) && !InsertDMAFlow(use)) return mlir::failure();
      }
      SetBufferCMode(result, mode);
    }
  }

  // Then give the buffers of operands their modes. If a buffer has another mode, the operation
  // reads a copy.
  for (const auto& [op, mode] : modes) {
    // Constant filters don't need a mode, because FilterRepackingPass will write them in a layout
    // of its own.
    if (auto loader = mlir::dyn_cast<CbldWtOp>(op); loader && !IsWeightNonConstant(loader)) {
      continue;
    }
    for (OpOperand& operand : op->getOpOperands()) {
      if (!IsTensor(operand.get()) || SetBufferCMode(operand.get(), mode)) continue;
      if (!InsertDMAFlow(operand)) return mlir::failure();
      SetBufferCMode(operand.get(), mode);
    }
  }
  return mlir::success();
}

constexpr uint32_t kUnitBytes = 16;  // engines read and write memory in such units

// Copies filters that the network computes if they have gaps in memory, such as parts of a larger
// tensor. Commands have no fields for the distances between the rows and columns of a filter, so it
// must lie there as if it had a buffer of its own.
LogicalResult CopyScatteredFilters(FuncOp function) {
  // Returns whether a filter begins at a multiple of 16 bytes, and its pixels, rows and images lie
  // as far apart as in a buffer of its own.
  const auto isContiguous = [](Value filter) {
    BufferPitch whole, actual;
    InitPitch(whole, filter, kDefaultCMode);
    GetPitch(filter, actual);
    return actual.base * actual.elemBytes % kUnitBytes == 0 && actual.pitchW == whole.pitchW &&
           actual.pitchH == whole.pitchH && actual.pitchN == whole.pitchN;
  };

  // Find the filters for which that isn't so, and then copy them.
  llvm::SmallVector<OpOperand*> scattered;
  function.walk([&](CbldWtOp loader) {
    if (IsWeightNonConstant(loader) && !isContiguous(loader.getInput())) {
      scattered.push_back(&loader->getOpOperand(kLoaderInput));
    }
  });
  for (OpOperand* filter : scattered) {
    if (!InsertDMAFlow(*filter)) return mlir::failure();
    SetBufferCMode(filter->get(), kDefaultCMode);
  }
  return mlir::success();
}

// Gives buffers the channel modes that operations suggest for their operands and results, unless
// the buffers already have a mode.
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

// Returns whether the store engine can write a tensor into `output` without gaps between the
// pixels. `store` may write only some images of the output.
bool CanStoreWithoutGaps(Operation* store, OutputTensorOp output) {
  // The engine can only store several images without gaps if each of them begins at a multiple of
  // 16 bytes.
  const qir::Shape& whole = mlir::qir::GetValueShape(output.getInput());
  const Dimensions dims = NormalizeTo4D(whole.dims());
  const uint64_t imageElements =
      uint64_t{dims[Dimensions::H]} * dims[Dimensions::W] * dims[Dimensions::C];
  const uint32_t storedImages =
      NormalizeTo4D(mlir::qir::GetValueShape(store->getResult(0)).dims())[Dimensions::N];
  const uint32_t unitElements = kUnitBytes / GetElementByteSize(whole.type);
  const bool hasUnalignedImages = storedImages > 1 && imageElements % unitElements != 0;

  // The engine can't leave out gaps either if it writes the result in parts, with the pixels of one
  // part between those of another.
  const bool isInterleaved = mlir::isa<TnpsConvInterleaveOp>(GetFirstUser(store));
  return !hasUnalignedImages && !isInterleaved;
}

// Lets outputs of the network lie in memory without gaps between their pixels, as the caller of the
// network needs them. This is only possible if no other layer reads them, and if the store engine
// can write them like that.
void PackOutputs(FuncOp function) {
  // Find out which data on the chip may begin inside of a line of 16 bytes. The outputs that are
  // stored from such data keep their gaps.
  BufferAnalysis analysis(BufferAnalysis::kAsNeeded);
  for (mlir::Block& block : function) {
    if (GetFlow(block)) analysis.Analyze(block);
  }

  // Find the outputs that can lie in memory without gaps, and have no channel mode yet.
  llvm::SmallVector<Operation*> outputs;
  function.walk([&](Operation* store) {
    if (!mlir::isa<SteOp, SteReshapeOp>(store)) return;
    auto output =
        mlir::dyn_cast<OutputTensorOp>(WalkToInterfaceOp(store->getResult(0)).getOperation());
    if (!output) return;
    const bool hasMode = output->hasAttr(annotations::BufferCMode);
    const bool isReadByLayers = !output.getInput().hasOneUse();
    if (hasMode || isReadByLayers || !CanStoreWithoutGaps(store, output)) return;
    if (!analysis.IsShifted(store->getOperand(0))) outputs.push_back(output);
  });
  for (Operation* output : outputs)
    SetAnnotations(output, {{annotations::BufferCMode, kDenseCMode}});
}

// Removes the channel mode of a buffer if one of its loaders can't read it, so that another one can
// be chosen. All loaders can read the modes 4 and 16. Some can also read mode 1, which is for
// tensors with a single channel: the loaders of second operands, filters and tables, and those of
// tensors that are only copied.
void ResetUnreadableModes(FuncOp function) {
  function.walk([](Operation* loader) {
    if (!mlir::isa<CbldActOp, SbldAct1Op, SbldAct2Op, CbldWtOp, CfldBnOp>(loader)) return;
    const bool readsMode1 =
        !mlir::isa<CbldActOp, SbldAct1Op>(loader) || mlir::isa<SteOp>(GetFirstUser(loader));

    // Removes the mode of the tensor's buffer if this loader can't read it.
    const auto resetIfUnreadable = [&](Value tensor) {
      DramBufferInterface owner = WalkToInterfaceOp(tensor);
      const uint32_t mode = owner.getBufferCMode();
      const bool hasOneChannel = mlir::qir::GetValueShape(GetBufferRoot(owner)).Back() == 1;
      const bool isReadable = mode == kNarrowCMode || mode == kDefaultCMode ||
                              (mode == 1 && hasOneChannel && readsMode1);
      if (!isReadable) owner->removeAttr(annotations::BufferCMode);
    };

    // A convolution can read two tensors as if they were concatenated.
    const Value tensor = loader->getOperand(kLoaderInput);
    if (auto concat = tensor.getDefiningOp<FusedConcatOp>()) {
      llvm::for_each(concat->getOperands(), resetIfUnreadable);
    } else {
      resetIfUnreadable(tensor);
    }
  });
}

// Gives buffers of tensors with at most 4 channels the channel mode 4. This saves memory, because
// their pixels would otherwise be filled up to 16 bytes.
void NarrowSmallTensors(FuncOp function) {
  function.walk([](DramBufferInterface owner) {
    if (owner->getNumResults() == 0 || owner->hasAttr(annotations::BufferCMode)) return;
    const Value tensor = owner->getResult(0);
    if (!IsTensor(tensor)) return;
    const qir::Shape& shape = mlir::qir::GetValueShape(tensor);
    if (shape.GetRank() != 4 || shape.Back() > kNarrowCMode) return;

    // Leave out tensors that lie in the buffer of another operation.
    DramBufferInterface holder = WalkToInterfaceOp(tensor);
    if (!holder || holder == owner)
      SetAnnotations(owner, {{annotations::BufferCMode, kNarrowCMode}});
  });
}

// Annotates the loaders of the share buffer with the channel mode of the blocks in which they write
// tensors there. It should be the mode that the tensors have in memory.
void SetBlockModes(FuncOp function) {
  function.walk([](Operation* loader) {
    if (!mlir::isa<SbldAct1Op, SbldAct2Op>(loader)) return;
    if (loader->hasAttr(annotations::BlockCModeRequirement)) return;
    const bool isNarrow = std::abs(GetInputPitch(loader).pitchW) <= kNarrowCMode;
    const uint32_t mode = isNarrow ? kNarrowCMode : kDefaultCMode;
    SetAnnotations(loader, {{annotations::BlockCModeRequirement, mode}});
  });
}

// Gives each tensor one buffer in memory, and each buffer a channel mode, which says how much room
// pixels take there. This pass runs again after some layers have been joined, to be computed
// together, because that can remove and add tensors. In its second run, buffers keep the modes that
// they have. `level` is the compiler's optimization level, from 0 to 3.
LogicalResult MaterializeBuffers(FuncOp function, uint32_t level, bool isSecondRun) {
  if (failed(CopyTensorsWithSeveralBuffers(function))) return mlir::failure();
  if (!isSecondRun) {
    if (failed(SetRequiredModes(function)) || failed(CopyScatteredFilters(function))) {
      return mlir::failure();
    }
    SetSuggestedModes(function);
    if (level >= 2) PackOutputs(function);
    ResetUnreadableModes(function);
  }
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
