#include <map>
#include <set>

#include "compiler/OrderGraph.h"
#include "proprietary/backends/zuna/v3/dialect/Queries.h"
#include "proprietary/backends/zuna/v3/passes/FlowBlocks.h"
#include "proprietary/backends/zuna/v3/passes/FlowGraph.h"
#include "proprietary/backends/zuna/v3/passes/FunctionPass.h"

// A flow is a block whose operations run on the engines of one core. Each core runs its flows in
// their order. If a flow reads a tensor that a flow on another core computes, it must wait until
// that tensor is stored in memory. This pass inserts the operations for that: a `zuna.wake_up`
// after the store gives a signal, and a `zuna.wait` before the reading flow waits for the signal.

namespace quiren::zuna::V3_0 {
namespace {

using namespace mlir::zuna::V3_0;
using mlir::Block;
using mlir::LogicalResult;
using mlir::Operation;

uint8_t GetCore(Block* flow) { return GetFlow(*flow).getCoreId(); }

//===-- Barriers --===//

// If all cores work on a layer, a barrier lets each core wait after its part until the others have
// finished theirs. So all cores work on the same layers at the same time.

// A flow, with the ids of the layers that it computes.
struct LayerFlow {
  Block* flow;
  llvm::SmallVector<uint32_t, 4> layers;  // in the order in which the flow begins them
};

// Returns a flow with the ids of its layers, which it finds in the locations of the flow's
// operations.
LayerFlow FindLayers(Block* flow) {
  LayerFlow result{flow, {}};
  for (Operation& op : *flow) {
    const std::optional<uint32_t> id = ParseLayerLocation(&op);
    if (id && !llvm::is_contained(result.layers, *id)) result.layers.push_back(*id);
  }
  return result;
}

// Finds layers after which all cores can wait for each other: each is the last layer of some flow
// on every core. A flow is a block with the operations of one or several layers, which run on one
// core. `lists` has the flows of each core, in order. Returns a row for each such layer, which
// holds, for each core, the position of that flow in the core's list.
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
    // Is this the last layer of a flow on each of the other cores, too?
    const uint32_t layer = lists[0][cursors[0]].layers.back();
    std::vector<size_t> row;
    for (size_t core = 0; core < lists.size(); ++core) {
      const auto& list = lists[core];
      const auto found = std::find_if(
          list.begin() + cursors[core], list.end(),
          [&](const LayerFlow& flow) { return llvm::is_contained(flow.layers, layer); });
      // If the core has no further flow that ends with this layer, it keeps its position in the
      // list.
      if (found == list.end() || found->layers.back() != layer) continue;
      row.push_back(found - list.begin());
      cursors[core] = row.back() + 1;
    }
    if (row.size() == lists.size()) rows.push_back(std::move(row));
  }
  return rows;
}

// Lets each core wait, after a layer on which all cores have worked, until the others have finished
// it, too. `lastFlows` has, for each core, the position of the flow with which it finishes this
// layer. Adds pairs to `barriers` whose second flow must wait for the first: the next flow of each
// core waits for these flows of the other cores. `lists` has the flows of each core, in order.
void AddBarriersBehind(const std::vector<size_t>& lastFlows,
                       const std::vector<std::vector<LayerFlow>>& lists,
                       std::vector<BlockPair>& barriers) {
  for (size_t awaitedCore = 0; awaitedCore < lists.size(); ++awaitedCore) {
    for (size_t waitingCore = 0; waitingCore < lists.size(); ++waitingCore) {
      if (awaitedCore == waitingCore) continue;
      const size_t waitingFlow = lastFlows[waitingCore] + 1;
      // Stop if a core has no further flow that could wait. Then this layer gets no more barriers.
      if (waitingFlow == lists[waitingCore].size()) return;
      barriers.emplace_back(lists[awaitedCore][lastFlows[awaitedCore]].flow,
                            lists[waitingCore][waitingFlow].flow);
    }
  }
}

// Returns the pairs of flows by which cores wait for each other after each layer on which all of
// them have worked. The second flow of a pair must wait for the first. `lists` has the flows of
// each core, in order.
std::vector<BlockPair> FindBarriers(const std::vector<std::vector<LayerFlow>>& lists) {
  std::vector<BlockPair> barriers;
  for (const std::vector<size_t>& lastFlows : FindCommonLayers(lists)) {
    AddBarriersBehind(lastFlows, lists, barriers);
  }
  return barriers;
}

// Adds to `barriers` the pairs of flows whose second flow must wait for the first, so that all
// cores work on the same layers at the same time. A flow is a block whose operations run on one
// core. Leaves out a pair if the first flow needs results of the second, since the cores would wait
// for each other forever. Then reorders the function's flows so that the first flow of each pair
// comes before the second.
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

  // Leave out a barrier if the first flow must itself run after the second one.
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

// The flows of one core whose results a certain other core will read, and for which that core
// hasn't waited yet. The list holds at most 15 flows. If there are more, it keeps only the latest
// flow. That is enough: a core runs its flows in order, so a core that waits for the latest flow
// has also waited for those before it.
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
  // the flows before it. Returns std::nullopt if the other core has already waited for `flow`, or
  // for a later one.
  std::optional<uint32_t> TakeFlowToAwait(uint32_t flow) {
    const bool hasOnlyLatest = keepsLatest && !flows.empty();
    const auto found = hasOnlyLatest ? flows.end() - 1 : llvm::find(flows, flow);
    if (found == flows.end()) return std::nullopt;
    const uint32_t awaited = *found;
    flows.erase(flows.begin(), found + 1);
    keepsLatest = false;
    return awaited;
  }

  std::vector<uint32_t> flows;
  bool keepsLatest = false;
};

// Returns the last operation of a flow that stores a tensor in memory, or nullptr.
Operation* FindLastStore(Block* flow) {
  for (Operation& op : llvm::reverse(*flow)) {
    if (mlir::isa<HSESyncInterface>(op)) return &op;
  }
  return nullptr;
}

// Lets `flow`, a block of operations for one core, wait until other cores have finished `stores`,
// which are operations that store tensors in memory. Inserts a `zuna.wake_up` after each store,
// which gives a signal, and a `zuna.wait` for all these signals before the flow.
void InsertWait(Block& flow, llvm::ArrayRef<Operation*> stores) {
  Operation& first = flow.front();
  const uint8_t core = GetCore(&flow);
  mlir::OpBuilder builder(&first);

  // Let each store give a signal when it is done.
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

// Lets each flow wait for the flows on other cores whose results it reads. A flow is a block whose
// operations run on one core. Leaves out a wait if an earlier flow of the same core has already
// waited for a later result. If `hasBarriers` is true, the cores also wait for each other after
// each layer on which all of them work.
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

  // The keys are the core that computes the results, and the core that reads them.
  std::map<std::pair<uint8_t, uint8_t>, PendingFlows> pending;
  for (uint32_t i = 0; i < graph.flows.size(); ++i) {
    // Note this flow for each other core that will read its results.
    std::set<uint8_t> readers;
    for (uint32_t successor : graph.order.GetSuccessors(i)) readers.insert(cores[successor]);
    for (uint8_t reader : readers) {
      if (reader != cores[i]) pending[{cores[i], reader}].Add(i);
    }

    // Begin with the latest flow whose results this one reads. After a wait for it, no wait for an
    // earlier flow of the same core is necessary.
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
