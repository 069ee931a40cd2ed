#include <llvm/ADT/TypeSwitch.h>

#include <array>

#include "common/Log.h"
#include "proprietary/backends/zuna/v3/dialect/Queries.h"
#include "proprietary/backends/zuna/v3/passes/FlowBlocks.h"
#include "proprietary/backends/zuna/v3/passes/FunctionPass.h"

// The share buffer is the memory on the chip through which the engines of a core pass on their
// results. Its 16 banks are divided among the engines, and each flow may divide them in another
// way. A flow can begin while the one before it on the same core still runs, but only if both
// divide the banks in the same way. Otherwise the flow must wait, and its command names the engine
// that it waits for.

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
  kResize = kPool | 8  // the same engine, but a resize and a pool count as different writers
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

// Says which engine writes to each bank of the share buffer during a flow.
struct Layout {
  // Reads the first and last bank that an engine writes to from the annotations `start` and `end`
  // of an operation, and notes the engine for these banks. Does nothing if the operation lacks the
  // annotation `end`. Returns false if the share buffer has no such banks.
  bool AssignBanks(Operation* op, const IntegerAnnotation& start, const IntegerAnnotation& end,
                   Writer writer) {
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

// Returns which engine writes to each bank of the share buffer during a flow, as the annotations of
// the flow's operations say. Reports an error and returns std::nullopt if one of them is wrong.
std::optional<Layout> ReadLayout(mlir::Block& flow) {
  Layout layout;
  for (Operation& op : flow) {
    const auto writer = GetWriter(&op);
    if (!writer && op.hasAttr(annotations::WSBufEndAddr)) {
      LogError("Unknown op type");
      return std::nullopt;
    }

    // The configuration of the loader has annotations of its own for the banks into which it
    // loads a first and a second operand.
    const bool areBanksValid =
        layout.AssignBanks(&op, annotations::WSBufStartAddr, annotations::WSBufEndAddr,
                           writer.value_or(kNone)) &&
        layout.AssignBanks(&op, annotations::WSBufStartAddr1, annotations::WSBufEndAddr1,
                           kLoader) &&
        layout.AssignBanks(&op, annotations::WSBufStartAddr2, annotations::WSBufEndAddr2, kLoader);
    if (!areBanksValid) {
      op.emitError("writes behind the share buffer");
      return std::nullopt;
    }
  }
  return layout;
}

// Annotates the flows that must wait until the previous flow on their core is done. A flow is a
// block of operations that run together on one core. It can begin while the previous one still
// runs, but only if the same engines write to the same banks of the share buffer.
mlir::LogicalResult AnalyzeWaits(mlir::func::FuncOp function, uint32_t cores) {
  std::vector<Layout> layouts(cores);  // of the last flow of each core
  for (mlir::Block& block : function) {
    FlowIndicatorOp flow = GetFlow(block);
    if (!flow) continue;
    const std::optional<Layout> layout = ReadLayout(block);
    if (!layout) return mlir::failure();

    // The first flow of a core has nothing to wait for.
    Layout& earlier = layouts.at(flow.getCoreId());
    const bool hasEarlierFlow = earlier.lastWriter != kNone;
    if (hasEarlierFlow && earlier.writers != layout->writers) {
      SetFlag(flow, annotations::WaitPrevFlowDone);
      SetAnnotations(flow, {{annotations::WaitPrevFlowEngineId,
                             uint64_t{earlier.lastWriter} & kEngineNumberMask}});
    }
    earlier = *layout;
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
