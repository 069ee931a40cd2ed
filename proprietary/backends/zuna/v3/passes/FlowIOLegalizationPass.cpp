#include "proprietary/backends/zuna/v3/dialect/Queries.h"
#include "proprietary/backends/zuna/v3/engines/BufferAnalysis.h"
#include "proprietary/backends/zuna/v3/passes/ChannelModes.h"
#include "proprietary/backends/zuna/v3/passes/FlowBlocks.h"
#include "proprietary/backends/zuna/v3/passes/FunctionPass.h"

// Both the buffer of a tensor in memory and the blocks in which an engine reads and writes the
// tensor have a channel mode: the channels of each pixel are filled up to a multiple of it (see
// ChannelModes.h). If both modes differ, the store engine can convert the tensor while it writes
// it. A loader can't convert, so this pass inserts a copy of the tensor for it. The annotation
// "BufferCModeRequirement" of an operation tells the mode of its blocks.

namespace quiren::zuna::V3_0 {
namespace {

using namespace mlir::zuna::V3_0;
using mlir::LogicalResult;
using mlir::Operation;
using mlir::OpOperand;
using mlir::Value;

constexpr uint32_t kSingleCMode = 1;

bool IsLoader(Operation* op) {
  return mlir::isa<SbldAct1Op, SbldAct2Op, CbldActOp, CbldWtOp, CfldBnOp>(op);
}

// Annotates a store that must convert the tensor from the mode of the engine's blocks to that of
// its buffer. Fails if no store can write the buffer's mode.
LogicalResult HandleReshapeOutput(Operation* store, uint32_t bufferMode, uint32_t blockMode) {
  // Buffers with one of these two modes need no annotation. For a dense one, the encoder of the
  // store finds out whether it must reshape the tensor.
  if (bufferMode == kDenseCMode || bufferMode == kDefaultCMode) return mlir::success();
  if (bufferMode != kNarrowCMode && bufferMode != kSingleCMode) {
    return store->emitError("output ")
           << blockMode << "C block to " << bufferMode << "C buffer mode";
  }

  // Pixels take less room in the buffer than in the blocks, so the store engine must pack them
  // closer.
  if (blockMode == kDefaultCMode || (blockMode == kNarrowCMode && bufferMode == kSingleCMode)) {
    SetFlag(store, annotations::EnableReshapeForOutput);
  }
  return mlir::success();
}

// Gives the results of transposed and dilated convolutions a buffer with the default channel mode
// if the engine's blocks have it. These convolutions compute their result in parts, and the store
// engine writes the pixels of each part between those of the others. It can't convert the tensor at
// the same time.
void WidenInterleavedOutputs(mlir::func::FuncOp function) {
  function.walk([](TnpsConvInterleaveOp view) {
    Operation* const store = view.getInput().getDefiningOp();
    DramBufferInterface owner = WalkToInterfaceOp(view.getResult());
    if (GetIntAttr(store, annotations::BufferCModeRequirement) == kDefaultCMode &&
        owner.getBufferCMode() < kDefaultCMode) {
      SetAnnotations(owner, {{annotations::BufferCMode, kDefaultCMode}});
    }
  });
}

// Inserts copies of tensors in buffers with another channel mode, and lets loaders read these.
// Loaders that need a tensor with the same mode share a copy. InsertHandlerForInput must be called
// for them in the order of the function, so that the copy comes before all of them.
class Converter {
 public:
  // Lets the loader with the operand `loaded` read a copy of its tensor, whose buffer has the
  // channel mode `toMode`. The buffer of the tensor itself has `fromMode`.
  LogicalResult InsertHandlerForInput(OpOperand& loaded, uint32_t fromMode, uint32_t toMode) {
    const Value tensor = loaded.get();
    Value& copy = copies_[{tensor, toMode}];
    if (copy) {
      loaded.set(copy);
      return mlir::success();
    }

    // Insert a flow that copies the tensor. Its store brings the copy into the new mode.
    Operation* const store = InsertDMAFlow(loaded);
    if (!store) return mlir::failure();
    copy = loaded.get();
    SetAnnotations(store, {{annotations::BlockCModeRequirement, fromMode},
                           {annotations::BufferCMode, toMode}});
    return HandleReshapeOutput(store, toMode, fromMode);
  }

 private:
  llvm::DenseMap<std::pair<Value, uint32_t>, Value> copies_;  // by tensor and mode
};

// Returns whether a loader needs a copy of its tensor, because the buffer has the mode
// `bufferMode`, but the loader needs `blockMode`. A loader that needs mode 4 can also read mode 1.
// Returns std::nullopt if loaders don't support one of the modes.
std::optional<bool> NeedsConversion(uint32_t bufferMode, uint32_t blockMode) {
  const auto isKnown = [](uint32_t mode) {
    return mode == kDefaultCMode || mode == kNarrowCMode || mode == kSingleCMode;
  };
  if (!isKnown(bufferMode) || !isKnown(blockMode)) return std::nullopt;
  return bufferMode != blockMode && !(bufferMode == kSingleCMode && blockMode == kNarrowCMode);
}

// Finds all tensors for which the channel mode of their buffer in memory differs from that of the
// blocks in which engines read and write them, and converts them where necessary. The channel mode
// says to a multiple of how many channels each pixel is filled up.
LogicalResult ConvertModes(mlir::func::FuncOp function) {
  // Let stores convert the tensors that they write, and collect the tensors that loaders read.
  llvm::SmallVector<std::pair<OpOperand*, uint32_t>> loaded;
  const auto result = function.walk([&](Operation* op) {
    const uint32_t mode = GetIntAttr(op, annotations::BufferCModeRequirement);
    if (mode == 0) return mlir::WalkResult::advance();
    if (IsLoader(op)) loaded.emplace_back(&op->getOpOperand(kLoaderInput), mode);
    for (Value result : llvm::make_filter_range(op->getResults(), IsTensor)) {
      if (failed(HandleReshapeOutput(op, WalkToInterfaceOp(result).getBufferCMode(), mode))) {
        return mlir::WalkResult::interrupt();
      }
    }
    return mlir::WalkResult::advance();
  });
  if (result.wasInterrupted()) return mlir::failure();

  // Convert the tensors that loaders read.
  Converter converter;
  for (const auto& [operand, blockMode] : loaded) {
    const uint32_t bufferMode = GetBufferCModeForLoaderView(operand->getOwner());
    const auto needsConversion = NeedsConversion(bufferMode, blockMode);
    if (!needsConversion) {
      return operand->getOwner()->emitError("input ")
             << bufferMode << "C buffer to " << blockMode << "C block mode";
    }
    if (*needsConversion &&
        failed(converter.InsertHandlerForInput(*operand, bufferMode, blockMode))) {
      return mlir::failure();
    }
  }
  return mlir::success();
}

// Inserts copies of tensors that don't begin at a multiple of 16 bytes, since some engines can't
// read them. `mode` tells whether to copy only those for such an engine, or all.
LogicalResult AlignInputs(mlir::func::FuncOp function, BufferAnalysis::Mode mode) {
  BufferAnalysis analysis(mode);
  for (mlir::Block& block : function) {
    if (GetFlow(block)) analysis.Analyze(block);
  }
  Converter converter;
  for (const auto& tensor : analysis.LoadedTensors()) {
    if (!tensor->NeedsCopy()) continue;
    Operation* const loader = tensor->operand->getOwner();
    const uint32_t bufferMode = GetBufferCModeForLoaderView(loader);

    // The copy gets the channel mode that the loader requires, or else that of the tensor.
    const uint32_t requiredMode = GetIntAttr(loader, annotations::BufferCModeRequirement);
    if (failed(converter.InsertHandlerForInput(*tensor->operand, bufferMode,
                                               requiredMode ? requiredMode : bufferMode))) {
      return mlir::failure();
    }
  }
  return mlir::success();
}

}  // namespace

// Creates the pass that copies tensors which an engine can't read as they lie in memory. On
// optimization levels below 2, it copies all tensors that begin inside of a line of 16 bytes, even
// if their engine can read them.
std::unique_ptr<mlir::Pass> CreateFlowIOLegalizationPass(uint32_t level) {
  return std::make_unique<FunctionPass>(
      "(anonymous namespace)::FlowIOLegalizationPass", [level](mlir::func::FuncOp function) {
        WidenInterleavedOutputs(function);
        if (level >= 2) {
          return mlir::success(succeeded(ConvertModes(function)) &&
                               succeeded(AlignInputs(function, BufferAnalysis::kAsNeeded)));
        }
        return mlir::success(succeeded(AlignInputs(function, BufferAnalysis::kAlways)) &&
                             succeeded(ConvertModes(function)));
      });
}

}  // namespace quiren::zuna::V3_0
