#include "proprietary/backends/zuna/v3/dialect/Queries.h"
#include "proprietary/backends/zuna/v3/engines/BufferAnalysis.h"
#include "proprietary/backends/zuna/v3/passes/ChannelModes.h"
#include "proprietary/backends/zuna/v3/passes/FlowBlocks.h"
#include "proprietary/backends/zuna/v3/passes/FunctionPass.h"

// A channel mode tells how much room a pixel takes (see ChannelModes.h). The buffer of a tensor in
// memory has a channel mode, and so have the blocks in which an engine reads or writes the tensor.
// If the two modes differ when a tensor is stored, the store engine can put the pixels closer
// together. If they differ when a tensor is loaded, this pass normally inserts a copy of the tensor
// for the loader, since loaders can't convert. The annotation "BufferCModeRequirement" of a load or
// store tells the channel mode of its blocks.

namespace quiren::zuna::V3_0 {
namespace {

using namespace mlir::zuna::V3_0;
using mlir::LogicalResult;
using mlir::Operation;
using mlir::OpOperand;
using mlir::Value;

bool IsLoader(Operation* op) {
  return mlir::isa<SbldAct1Op, SbldAct2Op, CbldActOp, CbldWtOp, CfldBnOp>(op);
}

// Returns whether a store must put pixels closer together than they are on the chip. Their channel
// mode is `blockMode` on the chip, and `bufferMode` in memory. Returns false for buffers with
// kDenseCMode: engines/Store.cpp decides for those.
bool MustPackPixels(uint32_t bufferMode, uint32_t blockMode) {
  if (bufferMode == kNarrowCMode) return blockMode == kDefaultCMode;
  if (bufferMode == kSingleCMode) return blockMode == kDefaultCMode || blockMode == kNarrowCMode;
  return false;
}

// Lets a store put pixels closer together if MustPackPixels says that it must. The annotation
// EnableReshapeForOutput tells the store to do so. The pixels have the channel mode `blockMode` on
// the chip, and `bufferMode` in memory. Fails for an unsupported `bufferMode`.
LogicalResult HandleReshapeOutput(Operation* store, uint32_t bufferMode, uint32_t blockMode) {
  constexpr uint32_t kSupportedModes[] = {kDenseCMode, kDefaultCMode, kNarrowCMode, kSingleCMode};
  if (!llvm::is_contained(kSupportedModes, bufferMode)) {
    return store->emitError("output ")
           << blockMode << "C block to " << bufferMode << "C buffer mode";
  }
  if (MustPackPixels(bufferMode, blockMode)) SetFlag(store, annotations::EnableReshapeForOutput);
  return mlir::success();
}

// Transposed and dilated convolutions can be computed in parts. The store engine then writes the
// pixels of each part between those of the other parts. A store that does this can't also reduce
// the room that each pixel takes. So if the pixels have the channel mode 16 on the chip, and a
// smaller mode in memory, this function raises the mode in memory to 16.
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

// Lets loaders read copies of their tensors, for instance because a loader needs another channel
// mode than the tensor has. Loaders that need the same tensor with the same mode share a copy,
// which is inserted before the first of them. So call InsertHandlerForInput for the loaders in the
// order in which they stand in the function.
class CopyInserter {
 public:
  // Lets the loader with the operand `loaded` read a copy of its tensor. `fromMode` is the channel
  // mode of the tensor, and `toMode` is that of the copy.
  LogicalResult InsertHandlerForInput(OpOperand& loaded, uint32_t fromMode, uint32_t toMode) {
    const Value tensor = loaded.get();
    Value& copy = copies_[{tensor, toMode}];
    if (copy) {
      loaded.set(copy);
      return mlir::success();
    }

    // Insert a flow that copies the tensor. On the chip, the pixels still have the mode `fromMode`.
    // The store then writes them to memory with the mode `toMode`.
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

// What must happen to a tensor before a loader can read it.
enum class Conversion {
  kNone,       // the loader can read it as it is
  kCopy,       // the loader needs a copy with another channel mode
  kImpossible  // loaders don't support one of the modes
};

// Returns how to convert a tensor with the channel mode `bufferMode` for a loader that needs
// `blockMode`. BufferPitch.h explains these modes. A loader that needs mode 4 can also read mode 1.
Conversion GetConversion(uint32_t bufferMode, uint32_t blockMode) {
  const auto isSupported = [](uint32_t mode) {
    return mode == kDefaultCMode || mode == kNarrowCMode || mode == kSingleCMode;
  };
  if (!isSupported(bufferMode) || !isSupported(blockMode)) return Conversion::kImpossible;
  if (bufferMode == blockMode) return Conversion::kNone;
  if (bufferMode == kSingleCMode && blockMode == kNarrowCMode) return Conversion::kNone;
  return Conversion::kCopy;
}

// Lets the store engine convert the results of `op` while it writes them to memory, if their pixels
// take less room there than on the chip. With the mode 4, for instance, the channels of each pixel
// are filled up to a multiple of 4. Fails if a buffer has an unsupported mode.
LogicalResult ConvertResultsWhenStored(Operation* op) {
  const uint32_t blockMode = GetIntAttr(op, annotations::BufferCModeRequirement);
  if (blockMode == 0) return mlir::success();  // `op` needs no certain channel mode
  for (Value tensor : llvm::make_filter_range(op->getResults(), IsTensor)) {
    const uint32_t bufferMode = WalkToInterfaceOp(tensor).getBufferCMode();
    const bool canConvert = succeeded(HandleReshapeOutput(op, bufferMode, blockMode));
    if (!canConvert) return mlir::failure();
  }
  return mlir::success();
}

// Lets the store engine convert all tensors of the function whose pixels take less room in memory
// than on the chip.
LogicalResult ConvertStoredTensors(mlir::func::FuncOp function) {
  const mlir::WalkResult result =
      function.walk([](Operation* op) { return mlir::WalkResult(ConvertResultsWhenStored(op)); });
  return mlir::failure(result.wasInterrupted());
}

llvm::SmallVector<Operation*> FindLoadersWithMode(mlir::func::FuncOp function) {
  llvm::SmallVector<Operation*> loaders;
  function.walk([&](Operation* op) {
    const bool needsMode = GetIntAttr(op, annotations::BufferCModeRequirement) != 0;
    if (needsMode && IsLoader(op)) loaders.push_back(op);
  });
  return loaders;
}

// Lets the loader read a copy of its tensor if it can't read the channel mode that the tensor has
// in memory. The copy gets the mode that the loader needs. With the mode 4, for instance, the
// channels of each pixel are filled up to a multiple of 4.
LogicalResult ConvertLoadedTensor(Operation* loader, CopyInserter& inserter) {
  const uint32_t bufferMode = GetBufferCModeForLoaderView(loader);
  const uint32_t blockMode = GetIntAttr(loader, annotations::BufferCModeRequirement);
  const Conversion conversion = GetConversion(bufferMode, blockMode);
  if (conversion == Conversion::kNone) return mlir::success();
  if (conversion == Conversion::kImpossible) {
    return loader->emitError("input ")
           << bufferMode << "C buffer to " << blockMode << "C block mode";
  }
  return inserter.InsertHandlerForInput(loader->getOpOperand(kLoaderInput), bufferMode, blockMode);
}

LogicalResult ConvertLoadedTensors(mlir::func::FuncOp function) {
  CopyInserter inserter;  // makes a single copy for several loaders if they can share it
  // Find the loaders first, since copies add further ones.
  for (Operation* loader : FindLoadersWithMode(function)) {
    if (failed(ConvertLoadedTensor(loader, inserter))) return mlir::failure();
  }
  return mlir::success();
}

// Makes sure that engines can read and write each tensor with the channel mode that it has in
// memory. Converts tensors where necessary. With the mode 4, for instance, the channels of each
// pixel are filled up to a multiple of 4.
LogicalResult ConvertModes(mlir::func::FuncOp function) {
  if (failed(ConvertStoredTensors(function))) return mlir::failure();
  return ConvertLoadedTensors(function);
}

// Lets a loader read a copy of its tensor. The copy gets the mode that the loader requires, or else
// that of the tensor. With the mode 4, for instance, the channels of each pixel are filled up to a
// multiple of 4.
LogicalResult CopyLoadedTensor(OpOperand& loaded, CopyInserter& inserter) {
  Operation* const loader = loaded.getOwner();
  const uint32_t mode = GetBufferCModeForLoaderView(loader);
  const uint32_t requiredMode = GetIntAttr(loader, annotations::BufferCModeRequirement);
  return inserter.InsertHandlerForInput(loaded, mode, requiredMode != 0 ? requiredMode : mode);
}

// Inserts copies of tensors that don't begin at a multiple of 16 bytes, or of 128 bytes for some
// tables, since some engines can't read them. `mode` tells whether to copy only the tensors that
// such an engine reads, or all.
LogicalResult AlignInputs(mlir::func::FuncOp function, BufferAnalysis::Mode mode) {
  BufferAnalysis analysis(mode);
  for (mlir::Block& block : function) {
    const bool isForEngines = GetFlow(block) != nullptr;  // other blocks load no tensors
    if (isForEngines) analysis.Analyze(block);
  }

  CopyInserter inserter;  // makes a single copy for several loaders if they can share it
  for (const auto& tensor : analysis.LoadedTensors()) {
    if (!tensor->NeedsCopy()) continue;
    if (failed(CopyLoadedTensor(*tensor->operand, inserter))) return mlir::failure();
  }
  return mlir::success();
}

// Makes sure that engines can read and write all tensors as they lie in memory. `level` is the
// compiler's optimization level.
LogicalResult LegalizeInputsAndOutputs(mlir::func::FuncOp function, uint32_t level) {
  WidenInterleavedOutputs(function);
  if (level < 2) {
    if (failed(AlignInputs(function, BufferAnalysis::kAlways))) return mlir::failure();
    return ConvertModes(function);
  }
  // Call ConvertModes first. The copies that it inserts are aligned, so AlignInputs needn't copy
  // these tensors again.
  if (failed(ConvertModes(function))) return mlir::failure();
  return AlignInputs(function, BufferAnalysis::kAsNeeded);
}

}  // namespace

// Creates the pass that copies tensors which an engine can't read as they lie in memory: because
// their channel mode differs from the one that the engine needs, or because they begin inside of a
// line of 16 bytes.
std::unique_ptr<mlir::Pass> CreateFlowIOLegalizationPass(uint32_t level) {
  return std::make_unique<FunctionPass>(
      "(anonymous namespace)::FlowIOLegalizationPass",
      [level](mlir::func::FuncOp function) { return LegalizeInputsAndOutputs(function, level); });
}

}  // namespace quiren::zuna::V3_0
