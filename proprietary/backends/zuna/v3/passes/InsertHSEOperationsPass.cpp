#include <map>
#include <set>

#include "compiler/OrderGraph.h"
#include "proprietary/backends/zuna/v3/dialect/Queries.h"
#include "proprietary/backends/zuna/v3/passes/FlowBlocks.h"
#include "proprietary/backends/zuna/v3/passes/FlowGraph.h"
#include "proprietary/backends/zuna/v3/passes/FunctionPass.h"

// Each core runs its own flows in their order. If a flow reads what a flow on another core has
// made, it must wait until that is stored. This pass inserts the operations for that: a
// `zuna.wake_up` after the store gives a signal, and a `zuna.wait` before the reading flow waits
// for it.

namespace quiren::zuna::V3_0 {
namespace {

using namespace mlir::zuna::V3_0;
using mlir::Block;
using mlir::LogicalResult;
using mlir::Operation;

uint8_t GetCore(Block* flow) { return GetFlow(*flow).getCoreId(); }

//===-- Barriers --===//

// If all cores work on a layer, a barrier lets each of them wait afterwards until the others are
// done with the layer, too. So they work on the same layers at the same time.

// A flow, with the ids of the layers that it computes.
struct LayerFlow {
  Block* flow;
  llvm::SmallVector<uint32_t, 4> layers;  // in the order in which the flow begins them
};

LayerFlow FindLayers(Block* flow) {
  LayerFlow result{flow, {}};
  for (Operation& op : *flow) {
    const std::optional<uint32_t> id = ParseLayerLocation(&op);
    if (id && !llvm::is_contained(result.layers, *id)) result.layers.push_back(*id);
  }
  return result;
}

// Finds the layers with which a flow of each core ends. Returns a row for each such layer: the
// position of that flow in the list of each core.
std::vector<std::vector<size_t>> FindCommonLayers(
    const std::vector<std::vector<LayerFlow>>& lists) {
  std::vector<std::vector<size_t>> rows;
  std::vector<size_t> cursors(lists.size());  // the next flow of each core
  const auto isAtEnd = [&] {
    for (size_t core = 0; core < lists.size(); ++core) {
      if (cursors[core] == lists[core].size()) return true;
    }
    return false;
  };
  while (!isAtEnd()) {
    const uint32_t layer = lists[0][cursors[0]].layers.back();
    std::vector<size_t> row;
    for (size_t core = 0; core < lists.size(); ++core) {
      const auto& list = lists[core];
      const auto found = std::find_if(
          list.begin() + cursors[core], list.end(),
          [&](const LayerFlow& flow) { return llvm::is_contained(flow.layers, layer); });
      if (found == list.end() || found->layers.back() != layer) continue;
      row.push_back(found - list.begin());
      cursors[core] = row.back() + 1;
    }
    if (row.size() == lists.size()) rows.push_back(std::move(row));
  }
  return rows;
}

// Returns pairs of flows on different cores. The second flow of each has to wait for the first one.
std::vector<BlockPair> FindBarriers(const std::vector<std::vector<LayerFlow>>& lists) {
  std::vector<BlockPair> barriers;
  for (const std::vector<size_t>& row : FindCommonLayers(lists)) {
    // Each core's next flow waits for the other cores' flows in the row.
    for (size_t i = 0; i < row.size() * row.size(); ++i) {
      const size_t awaitedCore = i / row.size(), waitingCore = i % row.size();
      if (awaitedCore == waitingCore) continue;
      if (row[waitingCore] + 1 == lists[waitingCore].size()) break;
      barriers.emplace_back(lists[awaitedCore][row[awaitedCore]].flow,
                            lists[waitingCore][row[waitingCore] + 1].flow);
    }
  }
  return barriers;
}

// Adds pairs of flows to `barriers`, the second of which must wait for the first. Leaves out pairs
// whose second flow must run first for another reason. Puts the flows into an order in which the
// first flow of each pair comes before the second.
LogicalResult AddBarriers(mlir::func::FuncOp function, uint32_t numCores,
                          std::vector<BlockPair>& barriers) {
  const FlowGraph graph(function);
  std::vector<std::vector<LayerFlow>> lists(numCores);  // the flows of each core
  std::vector<Block*> lastFlows(numCores);
  std::vector<BlockPair> pairs;  // that the new order must keep to
  OrderGraph order;
  llvm::DenseMap<Block*, OrderGraph::Key> keys;

  // Flows of a core run in their order, and after the flows whose results they read.
  for (uint32_t i = 0; i < numCores; ++i) order.AddSequence();
  for (Block* flow : graph.flows) {
    const uint8_t core = GetCore(flow);
    keys[flow] = order.AppendInSequence(core).key;
    if (lastFlows[core]) pairs.emplace_back(lastFlows[core], flow);
    lastFlows[core] = flow;
    LayerFlow layers = FindLayers(flow);
    if (!layers.layers.empty()) lists[core].push_back(std::move(layers));
  }
  for (uint32_t i = 0; i < graph.flows.size(); ++i) {
    for (uint32_t successor : graph.order.GetSuccessors(i)) {
      order.Order(keys[graph.flows[i]], keys[graph.flows[successor]]);
    }
  }

  for (const auto& [first, second] : FindBarriers(lists)) {
    if (order.Reaches(keys[second], keys[first])) continue;
    order.Order(keys[first], keys[second]);
    barriers.emplace_back(first, second);
  }
  if (barriers.empty()) return mlir::success();
  llvm::append_range(pairs, barriers);
  return ReorderFlowBlocks(function, pairs);
}

//===-- Signals --===//

// The flows of one core whose results another core will read, and for which that core hasn't waited
// yet. The list holds at most 15 flows. With more, it keeps only the latest flow: who waits for
// that has waited for all of them, since a core runs its flows in order.
struct PendingFlows {
  static constexpr size_t kMaxFlows = 15;

  void Add(uint32_t flow) {
    if (flows.size() == kMaxFlows) {
      flows.clear();
      keepsLatest = true;
    }
    if (keepsLatest) flows.clear();
    flows.push_back(flow);
  }
  // Returns the flow for which to wait before the results of `flow` can be read, and removes it and
  // the flows before it. Returns std::nullopt if the other core has already waited long enough.
  std::optional<uint32_t> TakeFlowToAwait(uint32_t flow) {
    const auto found = keepsLatest && !flows.empty() ? flows.end() - 1 : llvm::find(flows, flow);
    if (found == flows.end()) return std::nullopt;
    const uint32_t awaited = *found;
    flows.erase(flows.begin(), found + 1);
    keepsLatest = false;
    return awaited;
  }

  std::vector<uint32_t> flows;
  bool keepsLatest = false;
};

Operation* FindLastStore(Block* flow) {
  for (Operation& op : llvm::reverse(*flow)) {
    if (mlir::isa<HSESyncInterface>(op)) return &op;
  }
  return nullptr;
}

// Lets a flow wait until all of these stores, which run on other cores, are done.
void InsertWait(Block& flow, llvm::ArrayRef<Operation*> stores) {
  Operation& first = flow.front();
  const uint8_t core = GetCore(&flow);
  mlir::OpBuilder builder(&first);
  llvm::SmallVector<mlir::Value, 4> signals;
  for (Operation* store : stores) {
    builder.setInsertionPointAfter(store);
    signals.push_back(
        builder
            .create<WakeUpOp>(store->getLoc(),
                              NodeType::get(builder.getContext(), NodeKind::HWSemaphoreResult),
                              store->getResult(0))
            ->getResult(0));
  }

  // The flow moves to a new block, so that its old block can hold the wait.
  SplitFlowBlock(first);
  builder.setInsertionPoint(flow.getTerminator());
  builder.create<WaitOp>(first.getLoc(), signals, core);
}

LogicalResult SynchronizeCores(mlir::func::FuncOp function, uint32_t numCores, bool hasBarriers) {
  std::vector<BlockPair> barriers;
  if (hasBarriers && failed(AddBarriers(function, numCores, barriers))) return mlir::failure();
  FlowGraph graph(function);
  const auto getNumber = [&](Block* flow) {
    return llvm::find(graph.flows, flow) - graph.flows.begin();
  };
  for (const auto& [first, second] : barriers) {
    graph.order.Add(getNumber(first), getNumber(second));
  }

  std::vector<uint8_t> cores;
  std::vector<Operation*> lastStores;
  for (Block* flow : graph.flows) {
    cores.push_back(GetCore(flow));
    lastStores.push_back(FindLastStore(flow));
  }

  // By the core that makes the results, and the core that reads them.
  std::map<std::pair<uint8_t, uint8_t>, PendingFlows> pending;
  for (uint32_t i = 0; i < graph.flows.size(); ++i) {
    std::set<uint8_t> readers;
    for (uint32_t successor : graph.order.GetSuccessors(i)) readers.insert(cores[successor]);
    for (uint8_t reader : readers) {
      if (reader != cores[i]) pending[{cores[i], reader}].Add(i);
    }

    // Begin with the latest flow that this one reads from. After the wait for it, no flow before it
    // on the same core is pending.
    std::map<uint8_t, Operation*> awaitedStores;  // by core
    for (uint32_t source : llvm::reverse(graph.order.GetPredecessors(i))) {
      if (cores[source] == cores[i]) continue;
      const auto awaited = pending[{cores[source], cores[i]}].TakeFlowToAwait(source);
      if (awaited) awaitedStores.emplace(cores[source], lastStores[*awaited]);
    }
    if (awaitedStores.empty()) continue;
    InsertWait(*graph.flows[i], llvm::to_vector<4>(llvm::make_second_range(awaitedStores)));
  }
  return mlir::success();
}

}  // namespace

std::unique_ptr<mlir::Pass> CreateInsertHSEOperationsPass(uint32_t cores, bool hasBarriers) {
  return std::make_unique<FunctionPass>(
      "(anonymous namespace)::InsertHSEOperationsPass",
      [=](mlir::func::FuncOp function) { return SynchronizeCores(function, cores, hasBarriers); });
}

}  // namespace quiren::zuna::V3_0
