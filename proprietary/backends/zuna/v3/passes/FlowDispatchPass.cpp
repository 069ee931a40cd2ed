#include "proprietary/backends/zuna/v3/dialect/Queries.h"
#include "proprietary/backends/zuna/v3/passes/FlowBlocks.h"
#include "proprietary/backends/zuna/v3/passes/FlowDispatch.h"
#include "proprietary/backends/zuna/v3/passes/FunctionPass.h"

namespace quiren::zuna::V3_0 {
namespace {

using namespace mlir::zuna::V3_0;

// Returns whether `flow` reads the results of the previous flow, `flow - 1`, but of no other flow.
// Also, `flow` must be the only flow that reads the results of `flow - 1`.
bool ContinuesChain(uint32_t flow, const Precedence& order) {
  const Precedence::Numbers& sources = order.GetPredecessors(flow);
  return flow > 0 && sources.size() == 1 && sources[0] == flow - 1 &&
         order.GetSuccessors(flow - 1).size() == 1;
}

// The graph can assign a flow to a branch of the network. All flows of a branch run on the same
// core. Returns this core, or std::nullopt if the flow has no branch.
std::optional<uint8_t> GetCoreOfBranch(FlowIndicatorOp flow, uint32_t numCores) {
  if (!flow->hasAttr(annotations::BranchId)) return std::nullopt;
  const int64_t branch = GetIntAttr(flow, annotations::BranchId) % int64_t{numCores};
  return (branch + numCores) % numCores;  // the number of a branch can be negative
}

// Returns a core for each flow. Normally, the flows get the cores in turn, but a chain of flows
// stays on one core. If a flow has been assigned to a branch of the network, it gets the core of
// this branch instead, see GetCoreOfBranch.
FlowCores ChooseCores(const FlowGraph& graph, uint32_t numCores) {
  FlowCores cores(graph.flows.size());
  uint32_t coreInTurn = 0;
  for (uint32_t i = 0; i < cores.size(); ++i) {
    if (i > 0 && !ContinuesChain(i, graph.order)) coreInTurn = (coreInTurn + 1) % numCores;
    cores[i] = GetCoreOfBranch(GetFlow(*graph.flows[i]), numCores).value_or(coreInTurn);
  }
  return cores;
}

// Returns the flows that may run on any core, since the graph hasn't assigned them to a branch.
std::vector<uint32_t> FindFreeFlows(const FlowGraph& graph) {
  std::vector<uint32_t> freeFlows;
  for (uint32_t i = 0; i < graph.flows.size(); ++i) {
    if (!graph.flows[i]->back().hasAttr(annotations::BranchId)) freeFlows.push_back(i);
  }
  return freeFlows;
}

// Chooses a core for each flow, and writes it to the flow. Begins with a simple choice. If the
// options ask for a search, the search then improves this choice.
void SetCores(const FlowGraph& graph, uint32_t numCores, const DispatchSearch& search) {
  const FlowCores cores = ImproveDispatch(graph.order, ChooseCores(graph, numCores),
                                          FindFreeFlows(graph), numCores, search);
  for (const auto& [block, core] : llvm::zip(graph.flows, cores)) {
    FlowIndicatorOp flow = GetFlow(*block);
    mlir::Builder builder(flow->getContext());
    flow.setCoreIdAttr(builder.getIntegerAttr(builder.getIntegerType(8, false), core));
  }
}

// Reorders the flows. A flow is ready when all flows whose results it reads have been placed before
// it. The next flow is always the one that has been ready for the longest time.
mlir::LogicalResult ReorderFlows(mlir::func::FuncOp function, const FlowGraph& graph) {
  const auto order = graph.order.Sort([](size_t /*numReady*/) { return 0; });

  // Demand that each flow comes after the one before it in `order`.
  std::vector<BlockPair> pairs;
  for (size_t i = 1; i < order.size(); ++i) {
    pairs.emplace_back(graph.flows[order[i - 1]], graph.flows[order[i]]);
  }
  return ReorderFlowBlocks(function, pairs);
}

// Annotates the last flow of each core, with which the core's program ends.
void MarkLastFlows(mlir::func::FuncOp function, uint32_t numCores) {
  std::vector<bool> hasLastFlow(numCores);
  for (mlir::Block& block : llvm::reverse(function)) {
    FlowIndicatorOp flow = GetFlow(block);
    if (!flow || hasLastFlow.at(flow.getCoreId())) continue;
    hasLastFlow[flow.getCoreId()] = true;
    flow->setAttr(annotations::IsLastFlow, mlir::BoolAttr::get(flow->getContext(), true));
  }
}

// Chooses a core for each flow. With `reorders`, also changes the order of the flows if there are
// several cores.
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
