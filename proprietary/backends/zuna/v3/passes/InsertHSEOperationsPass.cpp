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
// finished theirs. So all cores work on the same layers at the same time. Barriers are only used if
// the network is compiled to save memory bandwidth. They aren't necessary for correct results.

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

using FlowLists = std::vector<std::vector<LayerFlow>>;  // the flows of each core, in order
using RemainingFlows = llvm::ArrayRef<LayerFlow>;       // the last flows of a core

// The flow with which a core finishes a certain layer, and the core's next flow. A barrier can
// come between them. If several flows of the core compute parts of the layer, `lastFlow` is the
// first of these flows instead of the last. The barrier then comes too early. The results are still
// correct, since barriers only serve to save memory bandwidth.
struct LayerEnd {
  Block* lastFlow;  // normally finishes the layer
  Block* nextFlow;  // the core's flow after `lastFlow`, or nullptr
};

// Finds the first flow of a core that computes `layer`. Removes this flow and all flows before it
// from `flows`. Returns the found flow and the next one. If the found flow goes on to another
// layer, or if no flow computes `layer`, removes nothing and returns std::nullopt.
std::optional<LayerEnd> RemoveUntilLayerEnds(uint32_t layer, RemainingFlows& flows) {
  const auto* const found = llvm::find_if(
      flows, [&](const LayerFlow& flow) { return llvm::is_contained(flow.layers, layer); });
  const bool finishesLayer = found != flows.end() && found->layers.back() == layer;
  if (!finishesLayer) return std::nullopt;

  flows = RemainingFlows(found + 1, flows.end());
  return LayerEnd{.lastFlow = found->flow,
                  .nextFlow = flows.empty() ? nullptr : flows.front().flow};
}

// Removes the flows of each core up to the end of `layer`, including the flow that finishes it.
// Returns where each core finishes the layer, and leaves out the cores that don't finish it.
std::vector<LayerEnd> RemoveUntilLayerEnds(uint32_t layer, std::vector<RemainingFlows>& cores) {
  std::vector<LayerEnd> ends;
  for (RemainingFlows& flows : cores) {
    if (const auto end = RemoveUntilLayerEnds(layer, flows)) ends.push_back(*end);
  }
  return ends;
}

// Lets the next flow of each core wait until all other cores have finished a layer. Stops at the
// first core without a next flow, so some of these waits can be missing. That does no harm, since
// they aren't necessary for correct results.
void AddBarriersBehind(llvm::ArrayRef<LayerEnd> ends, std::vector<BlockPair>& barriers) {
  for (const LayerEnd& awaited : ends) {
    for (const LayerEnd& waiting : ends) {
      if (&waiting == &awaited) continue;
      if (!waiting.nextFlow) return;
      barriers.emplace_back(awaited.lastFlow, waiting.nextFlow);
    }
  }
}

// To save memory bandwidth, all cores should work on the same layer at the same time. So after a
// layer on which all of them work, each core should wait for the others. Returns these waits as
// pairs of flows: the second one waits for the first. May miss some, which does no harm, since
// results are correct without them.
std::vector<BlockPair> FindBarriersBehindLayers(const FlowLists& flowsByCore) {
  std::vector<BlockPair> barriers;
  std::vector<RemainingFlows> remaining(flowsByCore.begin(), flowsByCore.end());  // of each core
  // Go through the flows of the first core: it takes part in each layer on which all cores work.
  for (const LayerFlow& flow : flowsByCore.front()) {
    const auto isDone = [](RemainingFlows flows) { return flows.empty(); };
    if (llvm::any_of(remaining, isDone)) break;  // no later layer has flows on all cores

    // Find out where each core finishes the last layer of `flow`. This also removes the flows up to
    // there from `remaining`, so that the search for the next layer begins behind them.
    const uint32_t layer = flow.layers.back();
    const std::vector<LayerEnd> ends = RemoveUntilLayerEnds(layer, remaining);
    const bool haveAllCoresFinished = ends.size() == remaining.size();
    if (haveAllCoresFinished) AddBarriersBehind(ends, barriers);
  }
  return barriers;
}

// Knows which flows must run before which others. Flows of a core run in their order, and after the
// flows whose results they read.
class FlowOrder {
 public:
  FlowOrder(const FlowGraph& graph, uint32_t numCores) {
    for (uint32_t i = 0; i < numCores; ++i) order_.AddSequence();
    for (Block* flow : graph.flows) keys_[flow] = order_.AppendInSequence(GetCore(flow)).key;
    for (uint32_t i = 0; i < graph.flows.size(); ++i) {
      for (uint32_t reader : graph.order.GetSuccessors(i)) {
        Demand(graph.flows[i], graph.flows[reader]);
      }
    }
  }

  // Returns whether `first` must run before `second`.
  bool MustRunBefore(Block* first, Block* second) const {
    return order_.Reaches(keys_.lookup(first), keys_.lookup(second));
  }
  // Demands that `first` runs before `second`. The opposite mustn't be demanded already.
  void Demand(Block* first, Block* second) {
    order_.Order(keys_.lookup(first), keys_.lookup(second));
  }

 private:
  OrderGraph order_;
  llvm::DenseMap<Block*, OrderGraph::Key> keys_;
};

// Returns the flows of each core, in order, with their layers. Leaves out flows of unknown layers.
FlowLists ListFlowsByCore(const FlowGraph& graph, uint32_t numCores) {
  FlowLists lists(numCores);
  for (Block* block : graph.flows) {
    LayerFlow flow = FindLayers(block);
    if (!flow.layers.empty()) lists[GetCore(block)].push_back(std::move(flow));
  }
  return lists;
}

// Returns each flow together with the next one on the same core.
std::vector<BlockPair> PairSuccessiveFlows(const FlowGraph& graph, uint32_t numCores) {
  std::vector<BlockPair> pairs;
  std::vector<Block*> lastFlows(numCores);  // of each core, or nullptr
  for (Block* flow : graph.flows) {
    Block*& lastFlow = lastFlows[GetCore(flow)];
    if (lastFlow) pairs.emplace_back(lastFlow, flow);
    lastFlow = flow;
  }
  return pairs;
}

// After a layer on which all cores work, each core should wait for the others. Returns pairs of
// flows for this: the second flow of a pair will wait for the first. Leaves out a pair if the
// second flow must run before the first, since the second would wait forever.
std::vector<BlockPair> FindBarriers(const FlowGraph& graph, uint32_t numCores) {
  FlowOrder order(graph, numCores);
  std::vector<BlockPair> barriers;
  for (const auto& [first, second] : FindBarriersBehindLayers(ListFlowsByCore(graph, numCores))) {
    const bool wouldWaitForever = order.MustRunBefore(second, first);
    if (wouldWaitForever) continue;
    order.Demand(first, second);
    barriers.emplace_back(first, second);
  }
  return barriers;
}

// Each barrier is a pair of flows, of which the second waits for the first. Reorders the flows of a
// function so that the first flow of each pair comes before the second. The flows of each core keep
// their order.
LogicalResult MoveBehindAwaitedFlows(mlir::func::FuncOp function, const FlowGraph& graph,
                                     uint32_t numCores, llvm::ArrayRef<BlockPair> barriers) {
  if (barriers.empty()) return mlir::success();
  std::vector<BlockPair> pairs = PairSuccessiveFlows(graph, numCores);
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
  // Returns the flow for which the other core must wait before it reads the results of `flow`.
  // Normally, this is `flow` itself. If the list only keeps the latest flow, returns that one: when
  // its results are stored, the results of `flow` are, too. Returns std::nullopt if no wait is
  // necessary, because the other core has already waited for `flow` or for a later flow. Removes
  // the returned flow and all flows before it from the list.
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

// Returns the last operation of a flow that stores a tensor in memory, or nullptr if there is none.
// Only such operations have the HSESyncInterface.
Operation* FindLastStore(Block* flow) {
  for (Operation& op : llvm::reverse(*flow)) {
    if (mlir::isa<HSESyncInterface>(op)) return &op;
  }
  return nullptr;
}

// Lets an operation give a signal when it has stored its tensor in memory.
mlir::Value CreateSignal(mlir::OpBuilder& builder, Operation* store) {
  builder.setInsertionPointAfter(store);
  const auto type = NodeType::get(builder.getContext(), NodeKind::HWSemaphoreResult);
  return builder.create<WakeUpOp>(store->getLoc(), type, store->getResult(0))->getResult(0);
}

// Lets the flow in the block `flow` wait until other cores have finished the operations `stores`.
// The flow's own operations move to a new block, which runs after `flow`. The old block `flow` then
// only contains the wait.
void InsertWait(Block& flow, llvm::ArrayRef<Operation*> stores) {
  const uint8_t core = GetCore(&flow);
  Operation& first = flow.front();
  mlir::OpBuilder builder(&first);
  llvm::SmallVector<mlir::Value, 4> signals;
  for (Operation* store : stores) signals.push_back(CreateSignal(builder, store));

  Block& blockBeforeFlow = EndBlockBefore(first);
  builder.setInsertionPoint(blockBeforeFlow.getTerminator());
  builder.create<WaitOp>(first.getLoc(), signals, core);
}

// The core of a flow, and the operation for which other cores wait before they read the flow's
// results.
struct FlowOnCore {
  uint8_t core;
  Operation* lastStore;  // after it, all results of the flow are in memory
};

// Finds out for which stores of other cores each flow must wait. FindStores must be called for all
// flows, in their order.
class AwaitedStoreFinder {
 public:
  // `graph` says which flows read the results of which others.
  explicit AwaitedStoreFinder(const FlowGraph& graph) : order_(graph.order) {
    // Get the cores and stores of all flows now: the operations of a flow move to another block
    // when InsertWait is called for it.
    for (Block* flow : graph.flows) flows_.push_back({GetCore(flow), FindLastStore(flow)});
  }

  // Returns the stores for which the flow with this number must wait, at most one for each other
  // core. Leaves out those for which an earlier flow of the same core has already waited.
  llvm::SmallVector<Operation*, 4> FindStores(uint32_t flow) {
    AddToPendingFlows(flow);

    // Begin with the latest flow whose results this one reads. After a wait for it, no wait for an
    // earlier flow of the same core is necessary.
    const uint8_t core = flows_[flow].core;
    std::map<uint8_t, Operation*> stores;  // by the core that they run on
    for (uint32_t source : llvm::reverse(order_.GetPredecessors(flow))) {
      const uint8_t sourceCore = flows_[source].core;
      if (sourceCore == core) continue;
      const auto awaited = pending_[{sourceCore, core}].TakeFlowToAwait(source);
      if (awaited) stores.emplace(sourceCore, flows_[*awaited].lastStore);
    }
    return llvm::to_vector<4>(llvm::make_second_range(stores));
  }

 private:
  // Finds the cores that will read the results of `flow`, except for the core that runs `flow`.
  // Adds `flow` to the pending flows of each of these cores.
  void AddToPendingFlows(uint32_t flow) {
    std::set<uint8_t> readers;
    for (uint32_t reader : order_.GetSuccessors(flow)) readers.insert(flows_[reader].core);
    readers.erase(flows_[flow].core);
    for (uint8_t reader : readers) pending_[{flows_[flow].core, reader}].Add(flow);
  }

  const Precedence& order_;
  std::vector<FlowOnCore> flows_;
  // The flows for which a core hasn't waited yet. The keys are the core that computes the results,
  // and the core that reads them.
  std::map<std::pair<uint8_t, uint8_t>, PendingFlows> pending_;
};

// Lets each flow wait until the results that it needs from other cores are in memory. `graph` tells
// which flows need results of which others.
void InsertWaits(const FlowGraph& graph) {
  AwaitedStoreFinder finder(graph);
  for (uint32_t i = 0; i < graph.flows.size(); ++i) {
    const auto awaitedStores = finder.FindStores(/*flow=*/i);
    if (!awaitedStores.empty()) InsertWait(*graph.flows[i], awaitedStores);
  }
}

// Lets the second flow of each barrier wait for the first, as if it read its results.
void AddBarriers(FlowGraph& graph, llvm::ArrayRef<BlockPair> barriers) {
  const auto getNumber = [&](Block* flow) {
    return llvm::find(graph.flows, flow) - graph.flows.begin();
  };
  for (const auto& [first, second] : barriers) {
    graph.order.Add(getNumber(first), getNumber(second));
  }
}

// Plans where the cores wait for each other, after layers on which all cores work. Writes these
// waits to `barriers`, as pairs of flows: the second flow of a pair will wait for the first.
// Reorders the flows of the function, because a flow can only wait for flows that come before it.
LogicalResult PlanBarriers(mlir::func::FuncOp function, uint32_t numCores,
                           std::vector<BlockPair>& barriers) {
  const FlowGraph graph(function);
  barriers = FindBarriers(graph, numCores);
  return MoveBehindAwaitedFlows(function, graph, numCores, barriers);
}

// Lets cores wait for the results that they read from each other. The work of a core consists of
// flows, which are blocks of the function. If `hasBarriers` is true, cores also wait for each other
// after layers on which all of them work.
LogicalResult SynchronizeCores(mlir::func::FuncOp function, uint32_t numCores, bool hasBarriers) {
  std::vector<BlockPair> barriers;  // pairs of flows: the second one will wait for the first
  if (hasBarriers && failed(PlanBarriers(function, numCores, barriers))) return mlir::failure();

  FlowGraph graph(function);  // knows which flows read results of which others
  AddBarriers(graph, barriers);
  InsertWaits(graph);
  return mlir::success();
}

}  // namespace

std::unique_ptr<mlir::Pass> CreateInsertHSEOperationsPass(uint32_t cores, bool hasBarriers) {
  return std::make_unique<FunctionPass>(
      "(anonymous namespace)::InsertHSEOperationsPass",
      [=](mlir::func::FuncOp function) { return SynchronizeCores(function, cores, hasBarriers); });
}

}  // namespace quiren::zuna::V3_0
