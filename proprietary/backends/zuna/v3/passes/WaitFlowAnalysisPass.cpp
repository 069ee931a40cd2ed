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

// Returns the number that stands for an engine in the command of a flow. For example, this is 3 for
// kPool and for kResize.
uint64_t GetEngineNumber(Writer writer) {
  constexpr uint64_t kEngineNumberMask = 7;
  return writer & kEngineNumberMask;
}

// Returns the engine of an operation that writes its result into the share buffer. Returns
// std::nullopt for all other operations, and for loaders.
std::optional<Writer> GetWriter(Operation* op) {
  return llvm::TypeSwitch<Operation*, std::optional<Writer>>(op)
      .Case<ConvToSbOp>([](auto) { return kConv; })
      .Case<EweToSbOp>([](auto) { return kEwe; })
      .Case<PoolOp>([](auto) { return kPool; })
      .Case<ResizeOp>([](auto) { return kResize; })
      .Case<TnpsOp>([](auto) { return kTnps; })
      .Default([](auto) { return std::nullopt; });
}

// The engines that write into the share buffer during a flow.
struct BankWriters {
  static constexpr int64_t kNumBanks = 16;

  std::array<Writer, kNumBanks> byBank = {};
  Writer last = kNone;  // the engine of the last operation that writes there
};

// Notes that `engine` writes to some banks of the share buffer, the memory between engines. The
// annotations `start` and `end` of `op` are the numbers of the first and the last bank. Does
// nothing if `op` doesn't have the annotation `end`.
mlir::LogicalResult AddWriter(Writer engine, Operation& op, const IntegerAnnotation& start,
                              const IntegerAnnotation& end, BankWriters& writers) {
  if (!op.hasAttr(end)) return mlir::success();
  const int64_t firstBank = GetIntAttr(&op, start), lastBank = GetIntAttr(&op, end);
  for (int64_t bank = firstBank; bank <= lastBank; ++bank) {
    const bool exists = bank >= 0 && bank < BankWriters::kNumBanks;
    if (!exists) return op.emitError("writes behind the share buffer");
    writers.byBank[bank] = engine;
  }
  writers.last = engine;
  return mlir::success();
}

// Notes the engine of an operation that writes its result into the share buffer, through which
// engines pass on their results. Does nothing for other operations.
mlir::LogicalResult AddComputingEngine(Operation& op, BankWriters& writers) {
  if (!op.hasAttr(annotations::WSBufEndAddr)) return mlir::success();
  const std::optional<Writer> engine = GetWriter(&op);
  if (!engine) {
    LogError("Unknown op type");
    return mlir::failure();
  }
  return AddWriter(*engine, op, annotations::WSBufStartAddr, annotations::WSBufEndAddr, writers);
}

// If `op` configures the loader, notes which banks the loader writes to. The loader can load two
// tensors at once.
mlir::LogicalResult AddLoader(Operation& op, BankWriters& writers) {
  using namespace annotations;
  if (failed(AddWriter(kLoader, op, WSBufStartAddr1, WSBufEndAddr1, writers))) {
    return mlir::failure();
  }
  return AddWriter(kLoader, op, WSBufStartAddr2, WSBufEndAddr2, writers);
}

// Returns which engine writes to each bank of the share buffer during a flow, or std::nullopt if an
// annotation is wrong.
std::optional<BankWriters> FindBankWriters(mlir::Block& flow) {
  BankWriters writers;
  for (Operation& op : flow) {
    if (failed(AddComputingEngine(op, writers)) || failed(AddLoader(op, writers))) {
      return std::nullopt;
    }
  }
  return writers;
}

// Lets a flow begin only when `engine` is done with the previous flow on the same core.
void WaitForEngine(FlowIndicatorOp flow, Writer engine) {
  SetFlag(flow, annotations::WaitPrevFlowDone);
  SetAnnotations(flow, {{annotations::WaitPrevFlowEngineId, GetEngineNumber(engine)}});
}

// A core can begin a flow while its previous flow still runs. But if the two flows divide the banks
// of the share buffer among the engines in different ways, the new flow might overwrite data of the
// previous one. To prevent that, this function makes the new flow wait.
mlir::LogicalResult AddWaitsBetweenFlows(mlir::func::FuncOp function, uint32_t cores) {
  std::vector<BankWriters> previousWriters(cores);  // in the previous flow of each core
  for (mlir::Block& block : function) {
    FlowIndicatorOp flow = GetFlow(block);
    if (!flow) continue;  // the block has no work for engines
    const std::optional<BankWriters> writers = FindBankWriters(block);
    if (!writers) return mlir::failure();

    BankWriters& previous = previousWriters.at(flow.getCoreId());
    const bool hadWriters = previous.last != kNone;
    const bool hasOtherWriters = writers->byBank != previous.byBank;
    if (hadWriters && hasOtherWriters) {
      // A flow can wait for only one engine, so take the last one that writes.
      WaitForEngine(flow, previous.last);
    }
    previous = *writers;
  }
  return mlir::success();
}

}  // namespace

std::unique_ptr<mlir::Pass> CreateWaitFlowAnalysisPass(uint32_t cores) {
  return std::make_unique<FunctionPass>(
      "(anonymous namespace)::WaitFlowAnalysisPass",
      [cores](mlir::func::FuncOp function) { return AddWaitsBetweenFlows(function, cores); });
}

}  // namespace quiren::zuna::V3_0
