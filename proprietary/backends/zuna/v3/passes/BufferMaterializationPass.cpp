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

// Each tensor lies in one buffer. Of those who each want it in theirs, one gets the tensor, the
// others get copies.
LogicalResult SeparateHolders(FuncOp function) {
  struct Holders {
    bool hasProducer = false;
    llvm::SmallVector<OpOperand*, 2> readers;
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
      // To some it is the whole buffer, to others a part of it.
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

// False when the buffer has another mode already.
bool SetBufferCMode(Value tensor, uint32_t mode) {
  DramBufferInterface owner = WalkToInterfaceOp(tensor);
  if (!owner->hasAttr(notes::BufferCMode)) SetNotes(owner, {{notes::BufferCMode, mode}});
  return owner.getBufferCMode() == mode;
}

// Removes the note from all operations, and returns those with their modes.
llvm::SmallVector<std::pair<Operation*, uint32_t>> TakeNotes(FuncOp function,
                                                             const IntegerNote& note) {
  llvm::SmallVector<std::pair<Operation*, uint32_t>> modes;
  function.walk([&](Operation* op) {
    if (op->hasAttr(note)) modes.emplace_back(op, GetIntAttr(op, note));
  });
  for (const auto& [op, mode] : modes) op->removeAttr(note);
  return modes;
}

// Of two who want different modes the first one gets its own, the other a copy.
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
    // Constant filters get buffers of their own, packed.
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

// A filter that the network computes has to fill a buffer of its own, or whole pictures of one.
LogicalResult GatherFilters(FuncOp function) {
  const auto isGathered = [](Value filter) {
    BufferPitch whole, actual;
    InitPitch(whole, filter, kDefaultCMode);
    GetPitch(filter, actual);
    return actual.base * actual.elemBytes % 16 == 0 && actual.pitchW == whole.pitchW &&
           actual.pitchH == whole.pitchH && actual.pitchN == whole.pitchN;
  };
  llvm::SmallVector<OpOperand*> scattered;
  function.walk([&](CbldWtOp loader) {
    if (IsWeightNonConstant(loader) && !isGathered(loader.getInput())) {
      scattered.push_back(&loader->getOpOperand(1));
    }
  });
  for (OpOperand* filter : scattered) {
    if (!InsertDMAFlow(*filter)) return mlir::failure();
    SetBufferCMode(filter->get(), kDefaultCMode);
  }
  return mlir::success();
}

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

// Outputs that nobody reads again lie without gaps, as their reader wants them.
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
    // It can be a part of the output that is stored.
    const qir::Shape& whole = mlir::qir::GetValueShape(output.getInput());
    const Dimensions dims = NormalizeTo4D(whole.dims());
    const uint64_t picture = uint64_t{dims[1]} * dims[2] * dims[3];
    const uint32_t pictures =
        NormalizeTo4D(mlir::qir::GetValueShape(store->getResult(0)).dims())[Dimensions::N];
    if (analysis.IsShifted(store->getOperand(0)) ||
        mlir::isa<TnpsConvInterleaveOp>(GetFirstUser(store)) ||
        (pictures > 1 && picture % (16 / GetElementByteSize(whole.type)) != 0)) {
      return;
    }
    outputs.push_back(output);
  });
  for (Operation* output : outputs) SetNotes(output, {{notes::BufferCMode, kDenseCMode}});
}

// Engines take their first operand in two modes, others and what is only copied also channel by
// channel. Rows of several channels that lie so would end between two pixels.
void KeepLoadable(FuncOp function) {
  function.walk([](Operation* loader) {
    if (!mlir::isa<CbldActOp, SbldAct1Op, SbldAct2Op, CbldWtOp, CfldBnOp>(loader)) return;
    const bool knowsChannels =
        !mlir::isa<CbldActOp, SbldAct1Op>(loader) || mlir::isa<SteOp>(GetFirstUser(loader));
    const auto keep = [&](Value tensor) {
      DramBufferInterface owner = WalkToInterfaceOp(tensor);
      const uint32_t mode = owner.getBufferCMode();
      const bool isSingle = mlir::qir::GetValueShape(GetBufferRoot(owner)).Back() == 1;
      if (mode != 4 && mode != 16 && !(mode == 1 && isSingle && knowsChannels)) {
        owner->removeAttr(notes::BufferCMode);
      }
    };
    const Value tensor = loader->getOperand(1);
    if (auto concat = tensor.getDefiningOp<FusedConcatOp>()) {
      llvm::for_each(concat->getOperands(), keep);
    } else {
      keep(tensor);
    }
  });
}

void NarrowSmallTensors(FuncOp function) {
  function.walk([](DramBufferInterface owner) {
    if (owner->getNumResults() == 0 || owner->hasAttr(notes::BufferCMode)) return;
    const Value tensor = owner->getResult(0);
    if (!IsTensor(tensor)) return;
    const qir::Shape& shape = mlir::qir::GetValueShape(tensor);
    if (shape.GetRank() != 4 || shape.Back() > 4) return;
    DramBufferInterface holder = WalkToInterfaceOp(tensor);
    if (!holder || holder == owner) SetNotes(owner, {{notes::BufferCMode, 4}});
  });
}

void SelectBlocks(FuncOp function) {
  function.walk([](Operation* loader) {
    if (!mlir::isa<SbldAct1Op, SbldAct2Op>(loader)) return;
    if (loader->hasAttr(notes::BlockCModeRequirement)) return;
    const uint32_t mode = std::abs(GetInputPitch(loader).pitchW) <= 4 ? 4 : 16;
    SetNotes(loader, {{notes::BlockCModeRequirement, mode}});
  });
}

LogicalResult MaterializeBuffers(FuncOp function, uint32_t level, bool isSecondRun) {
  if (failed(SeparateHolders(function))) return mlir::failure();
  if (!isSecondRun) {
    if (failed(SettleRequirements(function)) || failed(GatherFilters(function))) {
      return mlir::failure();
    }
    FollowSuggestions(function);
    if (level >= 2) PackOutputs(function);
    KeepLoadable(function);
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
