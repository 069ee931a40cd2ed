#include <llvm/ADT/TypeSwitch.h>

#include <array>

#include "common/Log.h"
#include "proprietary/backends/zuna/v3/dialect/Queries.h"
#include "proprietary/backends/zuna/v3/passes/FlowBlocks.h"
#include "proprietary/backends/zuna/v3/passes/FunctionPass.h"

namespace quiren::zuna::V3_0 {
namespace {

using namespace mlir::zuna::V3_0;
using mlir::Operation;

// Who writes into the share buffer. The low bits are the engine's number in a flow's command.
enum Writer : uint8_t {
  kNone = 0,
  kEwe = 2,
  kPool = 3,
  kConv = 4,
  kLoader = 5,
  kTnps = 6,
  kEngine = 7,
  kResize = kPool | 8  // the same engine, but not in the same way
};

std::optional<Writer> GetWriter(Operation* op) {
  return llvm::TypeSwitch<Operation*, std::optional<Writer>>(op)
      .Case<ConvToSbOp>([](auto) { return kConv; })
      .Case<EweToSbOp>([](auto) { return kEwe; })
      .Case<PoolOp>([](auto) { return kPool; })
      .Case<ResizeOp>([](auto) { return kResize; })
      .Case<TnpsOp>([](auto) { return kTnps; })
      .Default([](auto) { return std::nullopt; });
}

// What a flow has written into the share buffer.
struct Layout {
  // False for banks that there aren't.
  bool Write(Operation* op, const IntegerNote& start, const IntegerNote& end, Writer writer) {
    if (!op->hasAttr(end)) return true;
    last = writer;
    const int64_t first = GetIntAttr(op, start);
    for (int64_t bank = GetIntAttr(op, end); bank >= first; --bank) {
      if (bank < 0 || bank >= static_cast<int64_t>(writers.size())) return false;
      writers[bank] = writer;
    }
    return true;
  }

  Writer last = kNone;
  std::array<Writer, 16> writers = {};  // by bank
};

mlir::LogicalResult AnalyzeWaits(mlir::func::FuncOp function, uint32_t cores) {
  std::vector<Layout> before(cores);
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
      if (!layout.Write(&op, notes::WSBufStartAddr, notes::WSBufEndAddr, writer.value_or(kNone)) ||
          !layout.Write(&op, notes::WSBufStartAddr1, notes::WSBufEndAddr1, kLoader) ||
          !layout.Write(&op, notes::WSBufStartAddr2, notes::WSBufEndAddr2, kLoader)) {
        return op.emitError("writes behind the share buffer");
      }
    }
    Layout& earlier = before.at(flow.getCoreId());
    if (earlier.last != kNone && earlier.writers != layout.writers) {
      SetMark(flow, notes::WaitPrevFlowDone);
      SetNotes(flow, {{notes::WaitPrevFlowEngineId, uint64_t{earlier.last} & kEngine}});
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
