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

bool IsLoader(Operation* op) {
  return mlir::isa<SbldAct1Op, SbldAct2Op, CbldActOp, CbldWtOp, CfldBnOp>(op);
}

// The engine writes other blocks than the buffer is made of.
LogicalResult HandleReshapeOutput(Operation* store, uint32_t buffer, uint32_t block) {
  if (buffer == kDenseCMode || buffer == 16) return mlir::success();
  if (buffer != 4 && buffer != 1) {
    return store->emitError("output ") << block << "C block to " << buffer << "C buffer mode";
  }
  if (block == 16 || (block == 4 && buffer == 1)) {
    SetMark(store, notes::EnableReshapeForOutput);
  }
  return mlir::success();
}

// A store that spreads pixels can't give them another shape, too: the buffer follows the engine.
void WidenSpreadOutputs(mlir::func::FuncOp function) {
  function.walk([](TnpsConvInterleaveOp view) {
    Operation* const store = view.getInput().getDefiningOp();
    DramBufferInterface owner = WalkToInterfaceOp(view.getResult());
    if (GetIntAttr(store, notes::BufferCModeRequirement) == 16 && owner.getBufferCMode() < 16) {
      SetNotes(owner, {{notes::BufferCMode, 16}});
    }
  });
}

// Copies tensors into buffers with other modes. Loaders that want the same share a copy: they come
// in the order of the function.
class Converter {
 public:
  LogicalResult InsertHandlerForInput(OpOperand& loaded, uint32_t from, uint32_t to) {
    const Value tensor = loaded.get();
    Value& copy = copies_[{tensor, to}];
    if (copy) {
      loaded.set(copy);
      return mlir::success();
    }
    Operation* const store = InsertDMAFlow(loaded);
    if (!store) return mlir::failure();
    copy = loaded.get();
    SetNotes(store, {{notes::BlockCModeRequirement, from}, {notes::BufferCMode, to}});
    return HandleReshapeOutput(store, to, from);
  }

 private:
  llvm::DenseMap<std::pair<Value, uint32_t>, Value> copies_;
};

// Whether a loader whose blocks have this mode can't read such a buffer.
std::optional<bool> NeedsConversion(uint32_t buffer, uint32_t block) {
  const auto isKnown = [](uint32_t mode) { return mode == 16 || mode == 4 || mode == 1; };
  if (!isKnown(buffer) || !isKnown(block)) return std::nullopt;
  return buffer != block && !(buffer == 1 && block == 4);
}

LogicalResult ConvertModes(mlir::func::FuncOp function) {
  llvm::SmallVector<std::pair<OpOperand*, uint32_t>> loaded;
  const auto result = function.walk([&](Operation* op) {
    const uint32_t mode = GetIntAttr(op, notes::BufferCModeRequirement);
    if (mode == 0) return mlir::WalkResult::advance();
    if (IsLoader(op)) loaded.emplace_back(&op->getOpOperand(1), mode);
    for (Value result : llvm::make_filter_range(op->getResults(), IsTensor)) {
      if (failed(HandleReshapeOutput(op, WalkToInterfaceOp(result).getBufferCMode(), mode))) {
        return mlir::WalkResult::interrupt();
      }
    }
    return mlir::WalkResult::advance();
  });
  if (result.wasInterrupted()) return mlir::failure();
  Converter converter;
  for (const auto& [operand, mode] : loaded) {
    const uint32_t buffer = GetBufferCModeForLoaderView(operand->getOwner());
    const auto needsConversion = NeedsConversion(buffer, mode);
    if (!needsConversion) {
      return operand->getOwner()->emitError("input ")
             << buffer << "C buffer to " << mode << "C block mode";
    }
    if (*needsConversion && failed(converter.InsertHandlerForInput(*operand, buffer, mode))) {
      return mlir::failure();
    }
  }
  return mlir::success();
}

// Tensors that begin where an engine can't go on with them.
LogicalResult AlignInputs(mlir::func::FuncOp function, BufferAnalysis::Mode mode) {
  BufferAnalysis analysis(mode);
  for (mlir::Block& block : function) {
    if (GetFlow(block)) analysis.Analyze(block);
  }
  Converter converter;
  for (const auto& requirement : analysis.Requirements()) {
    if (!requirement->NeedsCopy()) continue;
    Operation* const loader = requirement->operand->getOwner();
    const uint32_t buffer = GetBufferCModeForLoaderView(loader),
                   required = GetIntAttr(loader, notes::BufferCModeRequirement);
    if (failed(converter.InsertHandlerForInput(*requirement->operand, buffer,
                                               required ? required : buffer))) {
      return mlir::failure();
    }
  }
  return mlir::success();
}

}  // namespace

std::unique_ptr<mlir::Pass> CreateFlowIOLegalizationPass(uint32_t level) {
  return std::make_unique<FunctionPass>(
      "(anonymous namespace)::FlowIOLegalizationPass", [level](mlir::func::FuncOp function) {
        WidenSpreadOutputs(function);
        if (level >= 2) {
          return mlir::success(succeeded(ConvertModes(function)) &&
                               succeeded(AlignInputs(function, BufferAnalysis::kAsNeeded)));
        }
        return mlir::success(succeeded(AlignInputs(function, BufferAnalysis::kAlways)) &&
                             succeeded(ConvertModes(function)));
      });
}

}  // namespace quiren::zuna::V3_0
