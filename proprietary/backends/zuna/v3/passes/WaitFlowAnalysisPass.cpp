#include <llvm/ADT/TypeSwitch.h>

#include <array>

#include "common/Log.h"
#include "proprietary/backends/zuna/v3/dialect/Queries.h"
#include "proprietary/backends/zuna/v3/passes/FlowBlocks.h"
#include "proprietary/backends/zuna/v3/passes/FunctionPass.h"

// Successive flows of a core use the same share buffer. Usually a flow begins while the one before
// it still runs. That is only possible if the same engines write to the same banks of the share
// buffer. Otherwise the flow must wait, and its command names the engine that it waits for.

namespace quiren::zuna::V3_0 {
namespace {

using namespace mlir::zuna::V3_0;
using mlir::Operation;

// The engines that write into the share buffer. The low three bits are the engine's number in the
// command of a flow.
enum Writer : uint8_t {
  kNone = 0,
  kEwe = 2,
  kPool = 3,
  kConv = 4,
  kLoader = 5,
  kTnps = 6,
  kResize = kPool | 8  // the pooling engine, which uses the buffer in another way for resizes
};
constexpr uint8_t kEngineNumberMask = 7;

// Returns the engine of an operation that writes into the share buffer, or std::nullopt.
std::optional<Writer> GetWriter(Operation* op) {
  return llvm::TypeSwitch<Operation*, std::optional<Writer>>(op)
      .Case<ConvToSbOp>([](auto) { return kConv; })
      .Case<EweToSbOp>([](auto) { return kEwe; })
      .Case<PoolOp>([](auto) { return kPool; })
      .Case<ResizeOp>([](auto) { return kResize; })
      .Case<TnpsOp>([](auto) { return kTnps; })
      .Default([](auto) { return std::nullopt; });
}

// Which engine a flow lets write to each bank of the share buffer.
struct Layout {
  // Gives an engine the banks from `start` to `end`, if the operation has these notes. Returns
  // false if the share buffer has no such banks.
  bool AssignBanks(Operation* op, const IntegerNote& start, const IntegerNote& end, Writer writer) {
    if (!op->hasAttr(end)) return true;
    lastWriter = writer;
    const int64_t first = GetIntAttr(op, start);
    for (int64_t bank = GetIntAttr(op, end); bank >= first; --bank) {
      if (bank < 0 || bank >= static_cast<int64_t>(writers.size())) return false;
      writers[bank] = writer;
    }
    return true;
  }

  static constexpr size_t kNumBanks = 16;

  Writer lastWriter = kNone;
  std::array<Writer, kNumBanks> writers = {};  // by bank
};

mlir::LogicalResult AnalyzeWaits(mlir::func::FuncOp function, uint32_t cores) {
  std::vector<Layout> layouts(cores);  // of the last flow of each core
  for (mlir::Block& block : function) {
    FlowIndicatorOp flow = GetFlow(block);
    if (!flow) continue;
    Layout layout;
    for (Operation& op : block) {
      const auto writer = GetWriter(&op);
      if (!writer && op.hasAttr(notes::WSBufEndAddr)) {
        LogError("Unknown op type");
        return mlir::failure();
      }
      // The second and third pair of notes are those of loaders, for the first and second operand.
      if (!layout.AssignBanks(&op, notes::WSBufStartAddr, notes::WSBufEndAddr,
                              writer.value_or(kNone)) ||
          !layout.AssignBanks(&op, notes::WSBufStartAddr1, notes::WSBufEndAddr1, kLoader) ||
          !layout.AssignBanks(&op, notes::WSBufStartAddr2, notes::WSBufEndAddr2, kLoader)) {
        return op.emitError("writes behind the share buffer");
      }
    }

    Layout& earlier = layouts.at(flow.getCoreId());
    if (earlier.lastWriter != kNone && earlier.writers != layout.writers) {
      SetMark(flow, notes::WaitPrevFlowDone);
      SetNotes(flow,
               {{notes::WaitPrevFlowEngineId, uint64_t{earlier.lastWriter} & kEngineNumberMask}});
    }
    earlier = layout;
  }
  return mlir::success();
}

}  // namespace

std::unique_ptr<mlir::Pass> CreateWaitFlowAnalysisPass(uint32_t cores) {
  return std::make_unique<FunctionPass>(
      "(anonymous namespace)::WaitFlowAnalysisPass",
      [cores](mlir::func::FuncOp function) { return AnalyzeWaits(function, cores); });
}

}  // namespace quiren::zuna::V3_0
