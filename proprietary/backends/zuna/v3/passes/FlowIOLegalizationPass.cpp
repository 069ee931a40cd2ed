#include "proprietary/backends/zuna/v3/dialect/Queries.h"
#include "proprietary/backends/zuna/v3/engines/BufferAnalysis.h"
#include "proprietary/backends/zuna/v3/passes/ChannelModes.h"
#include "proprietary/backends/zuna/v3/passes/FlowBlocks.h"
#include "proprietary/backends/zuna/v3/passes/FunctionPass.h"

// An engine takes tensors in blocks with a channel mode (see ChannelModes.h), the note
// "BufferCModeRequirement" of its operations. Where a tensor's buffer has another mode, a store can
// write it in the buffer's mode. A loader can't convert, so it gets a copy of the tensor.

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

// Marks a store that must convert the tensor from the engine's blocks to the mode of its buffer.
// Fails if the buffer has a mode that no store can write.
LogicalResult HandleReshapeOutput(Operation* store, uint32_t bufferMode, uint32_t blockMode) {
  if (bufferMode == kDenseCMode || bufferMode == kDefaultCMode) return mlir::success();
  if (bufferMode != kNarrowCMode && bufferMode != kSingleCMode) {
    return store->emitError("output ")
           << blockMode << "C block to " << bufferMode << "C buffer mode";
  }
  if (blockMode == kDefaultCMode || (blockMode == kNarrowCMode && bufferMode == kSingleCMode)) {
    SetMark(store, notes::EnableReshapeForOutput);
  }
  return mlir::success();
}

// A transposed or dilated convolution computes its result in parts, and the store writes the pixels
// of each part between those of the others. It can't convert the tensor at the same time. So the
// buffer gets the mode of the engine's blocks.
void WidenInterleavedOutputs(mlir::func::FuncOp function) {
  function.walk([](TnpsConvInterleaveOp view) {
    Operation* const store = view.getInput().getDefiningOp();
    DramBufferInterface owner = WalkToInterfaceOp(view.getResult());
    if (GetIntAttr(store, notes::BufferCModeRequirement) == kDefaultCMode &&
        owner.getBufferCMode() < kDefaultCMode) {
      SetNotes(owner, {{notes::BufferCMode, kDefaultCMode}});
    }
  });
}

// Lets loaders read copies of their tensors, in buffers with another mode. Loaders that need the
// same mode of a tensor share a copy. They must be converted in the order of the function, so that
// the copy is made before the first of them.
class Converter {
 public:
  LogicalResult InsertHandlerForInput(OpOperand& loaded, uint32_t fromMode, uint32_t toMode) {
    const Value tensor = loaded.get();
    Value& copy = copies_[{tensor, toMode}];
    if (copy) {
      loaded.set(copy);
      return mlir::success();
    }
    Operation* const store = InsertDMAFlow(loaded);
    if (!store) return mlir::failure();
    copy = loaded.get();
    SetNotes(store, {{notes::BlockCModeRequirement, fromMode}, {notes::BufferCMode, toMode}});
    return HandleReshapeOutput(store, toMode, fromMode);
  }

 private:
  llvm::DenseMap<std::pair<Value, uint32_t>, Value> copies_;  // by tensor and mode
};

// Returns whether a loader with blocks of `blockMode` needs a copy of a tensor whose buffer has
// `bufferMode`. Returns std::nullopt if loaders don't know one of the modes.
std::optional<bool> NeedsConversion(uint32_t bufferMode, uint32_t blockMode) {
  const auto isKnown = [](uint32_t mode) {
    return mode == kDefaultCMode || mode == kNarrowCMode || mode == kSingleCMode;
  };
  if (!isKnown(bufferMode) || !isKnown(blockMode)) return std::nullopt;
  return bufferMode != blockMode && !(bufferMode == kSingleCMode && blockMode == kNarrowCMode);
}

// Converts tensors between the modes of buffers and those of engines' blocks.
LogicalResult ConvertModes(mlir::func::FuncOp function) {
  llvm::SmallVector<std::pair<OpOperand*, uint32_t>> loaded;
  const auto result = function.walk([&](Operation* op) {
    const uint32_t mode = GetIntAttr(op, notes::BufferCModeRequirement);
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

// Copies tensors that don't begin at a multiple of 16 bytes, where an engine needs that. `mode`
// says whether to copy only these, or all that begin elsewhere.
LogicalResult AlignInputs(mlir::func::FuncOp function, BufferAnalysis::Mode mode) {
  BufferAnalysis analysis(mode);
  for (mlir::Block& block : function) {
    if (GetFlow(block)) analysis.Analyze(block);
  }
  Converter converter;
  for (const auto& requirement : analysis.Requirements()) {
    if (!requirement->NeedsCopy()) continue;
    Operation* const loader = requirement->operand->getOwner();
    const uint32_t bufferMode = GetBufferCModeForLoaderView(loader);
    const uint32_t requiredMode = GetIntAttr(loader, notes::BufferCModeRequirement);
    if (failed(converter.InsertHandlerForInput(*requirement->operand, bufferMode,
                                               requiredMode ? requiredMode : bufferMode))) {
      return mlir::failure();
    }
  }
  return mlir::success();
}

}  // namespace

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
