#include "proprietary/backends/zuna/v3/dialect/Queries.h"
#include "proprietary/backends/zuna/v3/passes/FlowBlocks.h"
#include "proprietary/backends/zuna/v3/passes/FlowDispatch.h"
#include "proprietary/backends/zuna/v3/passes/FunctionPass.h"

namespace quiren::zuna::V3_0 {
namespace {

using namespace mlir::zuna::V3_0;

// Returns the first choice of cores. Flows get the cores in turn, but a chain of flows stays on one
// core: each flow of it reads only the result of the one before, and no other flow reads that. If
// the graph has given a flow the number of a branch, that number determines the core.
FlowCores ChooseCores(const FlowGraph& graph, uint32_t numCores) {
  FlowCores cores(graph.flows.size());
  std::vector<uint32_t> coresInTurn(graph.flows.size());
  for (uint32_t i = 0; i < cores.size(); ++i) {
    const auto& before = graph.order.GetPredecessors(i);
    const bool continuesChain = i > 0 && before.size() == 1 && before[0] == i - 1 &&
                                graph.order.GetSuccessors(i - 1).size() == 1;
    if (i > 0) coresInTurn[i] = (coresInTurn[i - 1] + !continuesChain) % numCores;

    FlowIndicatorOp flow = GetFlow(*graph.flows[i]);
    // The number of a branch can be negative.
    const int64_t branch = GetIntAttr(flow, notes::BranchId) % int64_t{numCores};
    cores[i] = flow->hasAttr(notes::BranchId) ? (branch + numCores) % numCores : coresInTurn[i];
  }
  return cores;
}

void SetCores(const FlowGraph& graph, uint32_t numCores, const DispatchSearch& search) {
  std::vector<uint32_t> freeFlows;  // whose core no branch determines
  for (uint32_t i = 0; i < graph.flows.size(); ++i) {
    if (!graph.flows[i]->back().hasAttr(notes::BranchId)) freeFlows.push_back(i);
  }
  const FlowCores cores =
      ImproveDispatch(graph.order, ChooseCores(graph, numCores), freeFlows, numCores, search);
  for (const auto& [block, core] : llvm::zip(graph.flows, cores)) {
    FlowIndicatorOp flow = GetFlow(*block);
    mlir::Builder builder(flow->getContext());
    flow.setCoreIdAttr(builder.getIntegerAttr(builder.getIntegerType(8, false), core));
  }
}

// Puts the flows into the order in which they become ready.
mlir::LogicalResult ReorderFlows(mlir::func::FuncOp function, const FlowGraph& graph) {
  const auto order = graph.order.Sort([](size_t /*numReady*/) { return 0; });
  std::vector<BlockPair> pairs;
  for (size_t i = 1; i < order.size(); ++i) {
    pairs.emplace_back(graph.flows[order[i - 1]], graph.flows[order[i]]);
  }
  return ReorderFlowBlocks(function, pairs);
}

// Marks the last flow of each core, with which the core's program ends.
void MarkLastFlows(mlir::func::FuncOp function, uint32_t numCores) {
  std::vector<bool> hasMark(numCores);
  for (mlir::Block& block : llvm::reverse(function)) {
    FlowIndicatorOp flow = GetFlow(block);
    if (!flow || hasMark.at(flow.getCoreId())) continue;
    hasMark[flow.getCoreId()] = true;
    flow->setAttr(notes::IsLastFlow, mlir::BoolAttr::get(flow->getContext(), true));
  }
}

mlir::LogicalResult DispatchFlows(mlir::func::FuncOp function, uint32_t numCores,
                                  const DispatchSearch& search, bool reorders) {
  if (numCores > 1) {
    const FlowGraph graph(function);
    SetCores(graph, numCores, search);
    if (reorders && failed(ReorderFlows(function, graph))) return mlir::failure();
  }
  MarkLastFlows(function, numCores);
  return mlir::success();
}

}  // namespace

std::unique_ptr<mlir::Pass> CreateFlowDispatchPass(uint32_t cores, const DispatchSearch& search,
                                                   bool reorders) {
  return std::make_unique<FunctionPass>("(anonymous namespace)::FlowDispatchPass",
                                        [=](mlir::func::FuncOp function) {
                                          return DispatchFlows(function, cores, search, reorders);
                                        });
}

}  // namespace quiren::zuna::V3_0
