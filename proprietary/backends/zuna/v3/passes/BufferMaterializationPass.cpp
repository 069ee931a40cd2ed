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

// A tensor lies in one buffer, but several operations may each want it in their own: the one that
// makes the tensor, and others that make it a part of a larger tensor. Gives the tensor to one of
// them and copies to the others.
LogicalResult CopyForOtherHolders(FuncOp function) {
  struct Holders {
    bool hasProducer = false;                  // the operation that makes the tensor
    llvm::SmallVector<OpOperand*, 2> readers;  // operands of operations that read it
  };
  llvm::MapVector<Value, Holders> tensors;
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
  for (auto& entry : tensors) {
    auto& readers = entry.second.readers;
    if (!entry.second.hasProducer) {
      // One reader gets the tensor itself, preferably one whose whole buffer it is.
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
  if (!owner->hasAttr(notes::BufferCMode)) SetNotes(owner, {{notes::BufferCMode, mode}});
  return owner.getBufferCMode() == mode;
}

// Removes a note about channel modes from all operations. Returns the operations that had the note,
// each with its mode.
llvm::SmallVector<std::pair<Operation*, uint32_t>> TakeNotes(FuncOp function,
                                                             const IntegerNote& note) {
  llvm::SmallVector<std::pair<Operation*, uint32_t>> modes;
  function.walk([&](Operation* op) {
    if (op->hasAttr(note)) modes.emplace_back(op, GetIntAttr(op, note));
  });
  for (const auto& [op, mode] : modes) op->removeAttr(note);
  return modes;
}

// Gives buffers the channel modes that operations require for their results and operands. If two
// operations require different modes for a tensor, the first one gets its mode, and the other one
// gets a copy of the tensor.
LogicalResult SettleRequirements(FuncOp function) {
  const auto modes = TakeNotes(function, notes::BufferCModeRequirement);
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
  for (const auto& [op, mode] : modes) {
    // FilterRepackingPass gives constant filters a buffer of their own, with its own layout.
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

// Commands have no pitches for the rows and columns of a filter. So a filter that the network
// computes must lie in memory as if it had a buffer of its own. Copies the filters that don't, such
// as parts of a larger tensor.
LogicalResult CopyScatteredFilters(FuncOp function) {
  const auto isContiguous = [](Value filter) {
    BufferPitch whole, actual;
    InitPitch(whole, filter, kDefaultCMode);
    GetPitch(filter, actual);
    return actual.base * actual.elemBytes % kUnitBytes == 0 && actual.pitchW == whole.pitchW &&
           actual.pitchH == whole.pitchH && actual.pitchN == whole.pitchN;
  };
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

// Gives buffers the channel modes that operations only suggest, if they have none yet.
void FollowSuggestions(FuncOp function) {
  for (const auto& [op, mode] : TakeNotes(function, notes::BufferCModeSuggestion)) {
    for (Value operand : llvm::make_filter_range(op->getOperands(), IsTensor)) {
      SetBufferCMode(operand, mode);
    }
    for (Value result : llvm::make_filter_range(op->getResults(), IsTensor)) {
      SetBufferCMode(result, mode);
    }
  }
}

// Lets outputs of the network that no flow reads lie without gaps between their pixels, as the
// network's caller wants them.
void PackOutputs(FuncOp function) {
  BufferAnalysis analysis(BufferAnalysis::kAsNeeded);
  for (mlir::Block& block : function) {
    if (GetFlow(block)) analysis.Analyze(block);
  }
  llvm::SmallVector<Operation*> outputs;
  function.walk([&](Operation* store) {
    if (!mlir::isa<SteOp, SteReshapeOp>(store)) return;
    auto output =
        mlir::dyn_cast<OutputTensorOp>(WalkToInterfaceOp(store->getResult(0)).getOperation());
    if (!output || output->hasAttr(notes::BufferCMode) || !output.getInput().hasOneUse()) return;

    // The engine can't store several images without gaps unless each begins a unit of 16 bytes. The
    // store may make only some of the output's images.
    const qir::Shape& whole = mlir::qir::GetValueShape(output.getInput());
    const Dimensions dims = NormalizeTo4D(whole.dims());
    const uint64_t imageElements =
        uint64_t{dims[Dimensions::H]} * dims[Dimensions::W] * dims[Dimensions::C];
    const uint32_t storedImages =
        NormalizeTo4D(mlir::qir::GetValueShape(store->getResult(0)).dims())[Dimensions::N];
    const uint32_t unitElements = kUnitBytes / GetElementByteSize(whole.type);
    if (analysis.IsShifted(store->getOperand(0)) ||
        mlir::isa<TnpsConvInterleaveOp>(GetFirstUser(store)) ||
        (storedImages > 1 && imageElements % unitElements != 0)) {
      return;
    }
    outputs.push_back(output);
  });
  for (Operation* output : outputs) SetNotes(output, {{notes::BufferCMode, kDenseCMode}});
}

// Resets the channel modes of buffers to the default where a loader can't read them. All loaders
// read the modes 4 and 16. Mode 1 is possible for second operands, filters and tables, and for
// tensors that are only copied, but not if they have several channels: a row would end between two
// pixels.
void ResetUnreadableModes(FuncOp function) {
  function.walk([](Operation* loader) {
    if (!mlir::isa<CbldActOp, SbldAct1Op, SbldAct2Op, CbldWtOp, CfldBnOp>(loader)) return;
    const bool readsMode1 =
        !mlir::isa<CbldActOp, SbldAct1Op>(loader) || mlir::isa<SteOp>(GetFirstUser(loader));
    const auto resetIfUnreadable = [&](Value tensor) {
      DramBufferInterface owner = WalkToInterfaceOp(tensor);
      const uint32_t mode = owner.getBufferCMode();
      const bool hasOneChannel = mlir::qir::GetValueShape(GetBufferRoot(owner)).Back() == 1;
      if (mode != kNarrowCMode && mode != kDefaultCMode &&
          !(mode == 1 && hasOneChannel && readsMode1)) {
        owner->removeAttr(notes::BufferCMode);
      }
    };
    const Value tensor = loader->getOperand(kLoaderInput);
    if (auto concat = tensor.getDefiningOp<FusedConcatOp>()) {
      llvm::for_each(concat->getOperands(), resetIfUnreadable);
    } else {
      resetIfUnreadable(tensor);
    }
  });
}

// Saves memory for tensors of at most 4 channels, whose pixels would be filled up to 16 bytes.
void NarrowSmallTensors(FuncOp function) {
  function.walk([](DramBufferInterface owner) {
    if (owner->getNumResults() == 0 || owner->hasAttr(notes::BufferCMode)) return;
    const Value tensor = owner->getResult(0);
    if (!IsTensor(tensor)) return;
    const qir::Shape& shape = mlir::qir::GetValueShape(tensor);
    if (shape.GetRank() != 4 || shape.Back() > kNarrowCMode) return;
    DramBufferInterface holder = WalkToInterfaceOp(tensor);
    if (!holder || holder == owner) SetNotes(owner, {{notes::BufferCMode, kNarrowCMode}});
  });
}

// Lets loaders of the share buffer bring tensors there in blocks with the channel mode that the
// tensors have in memory.
void SelectBlocks(FuncOp function) {
  function.walk([](Operation* loader) {
    if (!mlir::isa<SbldAct1Op, SbldAct2Op>(loader)) return;
    if (loader->hasAttr(notes::BlockCModeRequirement)) return;
    const bool isNarrow = std::abs(GetInputPitch(loader).pitchW) <= kNarrowCMode;
    const uint32_t mode = isNarrow ? kNarrowCMode : kDefaultCMode;
    SetNotes(loader, {{notes::BlockCModeRequirement, mode}});
  });
}

LogicalResult MaterializeBuffers(FuncOp function, uint32_t level, bool isSecondRun) {
  if (failed(CopyForOtherHolders(function))) return mlir::failure();
  if (!isSecondRun) {
    if (failed(SettleRequirements(function)) || failed(CopyScatteredFilters(function))) {
      return mlir::failure();
    }
    FollowSuggestions(function);
    if (level >= 2) PackOutputs(function);
    ResetUnreadableModes(function);
  }
  if (level >= 1) NarrowSmallTensors(function);
  if (level >= 2) SelectBlocks(function);
  return mlir::success();
}

}  // namespace

std::unique_ptr<mlir::Pass> CreateBufferMaterializationPass(uint32_t level, bool isSecondRun) {
  return std::make_unique<FunctionPass>(
      "(anonymous namespace)::BufferMaterializationPass",
      [=](FuncOp function) { return MaterializeBuffers(function, level, isSecondRun); });
}

}  // namespace quiren::zuna::V3_0
