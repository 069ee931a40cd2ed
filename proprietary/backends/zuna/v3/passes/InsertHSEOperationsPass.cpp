#include <map>
#include <set>

#include "compiler/OrderGraph.h"
#include "proprietary/backends/zuna/v3/dialect/Queries.h"
#include "proprietary/backends/zuna/v3/passes/FlowBlocks.h"
#include "proprietary/backends/zuna/v3/passes/FlowGraph.h"
#include "proprietary/backends/zuna/v3/passes/FunctionPass.h"

namespace quiren::zuna::V3_0 {
namespace {

using namespace mlir::zuna::V3_0;
using mlir::Block;
using mlir::LogicalResult;
using mlir::Operation;

uint8_t GetCore(Block* flow) { return GetFlow(*flow).getCoreId(); }

//===-- Barriers: cores that work on the same layers do it at the same time --===//

struct LayerFlow {
  Block* flow;
  llvm::SmallVector<uint32_t, 4> layers;  // in the order in which they begin
};

LayerFlow FindLayers(Block* flow) {
  LayerFlow result{flow, {}};
  for (Operation& op : *flow) {
    const std::optional<uint32_t> id = ParseLayerLocation(&op);
    if (id && !llvm::is_contained(result.layers, *id)) result.layers.push_back(*id);
  }
  return result;
}

// Flows of all cores that end with the same layer, as positions in the cores' lists.
std::vector<std::vector<size_t>> AlignCores(const std::vector<std::vector<LayerFlow>>& lists) {
  std::vector<std::vector<size_t>> rows;
  std::vector<size_t> cursors(lists.size());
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

// Pairs of flows, of which the second has to wait for the first.
std::vector<BlockPair> FindBarriers(const std::vector<std::vector<LayerFlow>>& lists) {
  std::vector<BlockPair> barriers;
  for (const std::vector<size_t>& row : AlignCores(lists)) {
    for (size_t i = 0; i < row.size() * row.size(); ++i) {
      const size_t first = i / row.size(), second = i % row.size();
      if (first == second) continue;
      if (row[second] + 1 == lists[second].size()) break;
      barriers.emplace_back(lists[first][row[first]].flow, lists[second][row[second] + 1].flow);
    }
  }
  return barriers;
}

// Adds barriers where they contradict nothing, and puts the flows into an order that keeps to them.
LogicalResult AddBarriers(mlir::func::FuncOp function, uint32_t numCores,
                          std::vector<BlockPair>& barriers) {
  const FlowGraph graph(function);
  std::vector<std::vector<LayerFlow>> lists(numCores);
  std::vector<Block*> last(numCores);
  std::vector<BlockPair> pairs;
  OrderGraph order;
  llvm::DenseMap<Block*, OrderGraph::Key> keys;
  for (uint32_t i = 0; i < numCores; ++i) order.AddSequence();
  for (Block* flow : graph.flows) {
    const uint8_t core = GetCore(flow);
    keys[flow] = order.AppendInSequence(core).key;
    if (last[core]) pairs.emplace_back(last[core], flow);
    last[core] = flow;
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

// The flows of one core whose results another core wants and hasn't waited for yet.
struct Pending {
  static constexpr size_t kMost = 15;

  void Add(uint32_t flow) {
    if (flows.size() == kMost) {
      flows.clear();
      hasOverflown = true;
    }
    if (hasOverflown) flows.clear();
    flows.push_back(flow);
  }
  // The flow to wait for, so that the results of `flow` are there. Nothing when they are already.
  std::optional<uint32_t> Take(uint32_t flow) {
    const auto found = hasOverflown && !flows.empty() ? flows.end() - 1 : llvm::find(flows, flow);
    if (found == flows.end()) return std::nullopt;
    const uint32_t awaited = *found;
    // A core runs its flows in order: those before are done as well.
    flows.erase(flows.begin(), found + 1);
    hasOverflown = false;
    return awaited;
  }

  std::vector<uint32_t> flows;
  bool hasOverflown = false;
};

Operation* FindLastStore(Block* flow) {
  for (Operation& op : llvm::reverse(*flow)) {
    if (mlir::isa<HSESyncInterface>(op)) return &op;
  }
  return nullptr;
}

// A flow waits until all of these stores are done.
void Wait(Block& flow, llvm::ArrayRef<Operation*> stores) {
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
  std::vector<Operation*> stores;
  for (Block* flow : graph.flows) {
    cores.push_back(GetCore(flow));
    stores.push_back(FindLastStore(flow));
  }
  std::map<std::pair<uint8_t, uint8_t>, Pending> pending;  // from core to core
  for (uint32_t i = 0; i < graph.flows.size(); ++i) {
    std::set<uint8_t> readers;
    for (uint32_t successor : graph.order.GetSuccessors(i)) readers.insert(cores[successor]);
    for (uint8_t reader : readers) {
      if (reader != cores[i]) pending[{cores[i], reader}].Add(i);
    }
    // The latest first: whoever has waited for it needn't wait for those before.
    std::map<uint8_t, Operation*> awaited;  // by core
    for (uint32_t source : llvm::reverse(graph.order.GetPredecessors(i))) {
      if (cores[source] == cores[i]) continue;
      const auto flow = pending[{cores[source], cores[i]}].Take(source);
      if (flow) awaited.emplace(cores[source], stores[*flow]);
    }
    if (awaited.empty()) continue;
    Wait(*graph.flows[i], llvm::to_vector<4>(llvm::make_second_range(awaited)));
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
