#include "compiler/planner/PartitionBuilder.h"

#include <algorithm>
#include <limits>
#include <map>
#include <numeric>
#include <optional>
#include <tuple>

#include "common/Log.h"

namespace quiren::compiler {
namespace {

constexpr int32_t kClosed = -1;
constexpr int32_t kOpenToAll = std::numeric_limits<int32_t>::max();

// A list of numbers that finds its first large one in logarithmic time.
class FirstAtLeast {
 public:
  size_t Append(int32_t value) {
    if (size_ == leaves_) {  // twice as many leaves: the tree so far becomes the left half
      std::vector<int32_t> values(tree_.begin() + leaves_, tree_.end());
      leaves_ *= 2;
      tree_.assign(2 * leaves_, kClosed);
      for (size_t i = 0; i < size_; ++i) Set(i, values[i]);
    }
    Set(size_, value);
    return size_++;
  }

  void Set(size_t i, int32_t value) {
    tree_[i += leaves_] = value;
    while (i /= 2) tree_[i] = std::max(tree_[2 * i], tree_[2 * i + 1]);
  }

  std::optional<size_t> Find(int32_t least) const {
    if (tree_[1] < least) return std::nullopt;
    size_t i = 1;
    while (i < leaves_) i = 2 * i + (tree_[2 * i] < least);
    return i - leaves_;
  }

 private:
  size_t size_ = 0;
  size_t leaves_ = 1;
  std::vector<int32_t> tree_ = {kClosed, kClosed};  // a node's children are 2i and 2i+1
};

class PartitionBuilder {
 public:
  PartitionBuilder(const PlannerGraphInfo& graph, llvm::ArrayRef<const Target*> assignment,
                   const qir::ExecutionHintMap& hints)
      : graph_(graph), assignment_(assignment), hints_(hints), partitionOf_(graph.size()) {}

  Partitioning Build() {
    for (uint32_t layer : graph_.order) Place(layer);
    return SortPartitions();
  }

 private:
  // Partitions that the same layers may join.
  struct Group {
    std::vector<uint32_t> partitions;
    FirstAtLeast orders;  // of those partitions; kClosed for one that takes no more layers
  };
  struct Node {
    Partition partition;
    Group* group;
    size_t indexInGroup;
    bool isClosed = false;
    bool onlySynchronizes = true;  // consists of layers that wait for or wake others
    std::vector<uint32_t> successors = {};
  };

  void Place(uint32_t layer) {
    const qir::Layer& qirLayer = *graph_.layers[layer];
    llvm::SmallVector<uint32_t, 4> predecessors;
    for (uint32_t producer : graph_.producers[layer]) {
      predecessors.push_back(partitionOf_[producer]);
    }
    std::ranges::sort(predecessors);
    predecessors.erase(std::unique(predecessors.begin(), predecessors.end()), predecessors.end());

    if (qirLayer.Is<qir::OutputLayer>()) {
      partitionOf_[layer] = predecessors.front();
      return;
    }
    const uint32_t joined = ChoosePartition(layer, predecessors);
    partitionOf_[layer] = joined;

    int32_t order = nodes_[joined].partition.order;
    for (uint32_t predecessor : predecessors) {
      if (predecessor == joined) continue;
      nodes_[predecessor].successors.push_back(joined);
      order = std::max(order, nodes_[predecessor].partition.order + 1);
    }
    if (!qirLayer.Is<qir::WaitLayer, qir::WakeLayer>()) nodes_[joined].onlySynchronizes = false;
    // The number of results of these is known only when they have run.
    if (qirLayer.Is<qir::BoxNmsLimitLayer, qir::GenerateProposalsLayer>()) {
      nodes_[joined].isClosed = true;
    }
    Raise(joined, order);
  }

  // The partition that the layer joins, a new one where there is none.
  uint32_t ChoosePartition(uint32_t layer, llvm::ArrayRef<uint32_t> predecessors) {
    const qir::Layer& qirLayer = *graph_.layers[layer];
    // A step with open shapes is stored as a graph, too, and no such graph refers to others.
    Group& group = groups_[{assignment_[layer]->GetKind(), hints_.GetHintGroup(qirLayer),
                            qirLayer.Is<qir::ControlFlowBase>()}];
    // A partition that stands before a predecessor might have to run before it.
    int32_t least = 0;
    for (uint32_t predecessor : predecessors) {
      least = std::max(least, nodes_[predecessor].partition.order);
    }
    if (const auto first = group.orders.Find(least)) {
      const uint32_t candidate = group.partitions[*first];
      if (llvm::is_contained(predecessors, candidate)) return candidate;
      for (uint32_t predecessor : llvm::reverse(predecessors)) {
        const Node& node = nodes_[predecessor];
        if (node.group == &group && GetOrderToJoin(node) >= least) return predecessor;
      }
      return candidate;
    }
    const auto partition = static_cast<uint32_t>(nodes_.size());
    nodes_.push_back({{assignment_[layer], 0}, &group, group.orders.Append(0)});
    group.partitions.push_back(partition);
    return partition;
  }

  int32_t GetOrderToJoin(const Node& node) const {
    if (node.isClosed) return kClosed;
    return node.onlySynchronizes && !hints_.empty() ? kOpenToAll : node.partition.order;
  }

  // Lets the partition run later, and its successors as well where they have to. They are taken by
  // their order so far, so that each is visited once.
  void Raise(uint32_t partition, int32_t order) {
    std::map<std::pair<int32_t, uint32_t>, int32_t> pending = {
        {{nodes_[partition].partition.order, partition}, order}};
    while (!pending.empty()) {
      const auto [key, raised] = *pending.begin();
      pending.erase(pending.begin());
      Node& node = nodes_[key.second];
      node.partition.order = raised;
      node.group->orders.Set(node.indexInGroup, GetOrderToJoin(node));
      for (uint32_t successor : node.successors) {
        const int32_t current = nodes_[successor].partition.order;
        if (current > raised) continue;
        int32_t& next = pending[{current, successor}];
        next = std::max(next, raised + 1);
      }
    }
  }

  Partitioning SortPartitions() {
    std::vector<uint32_t> sorted(nodes_.size());
    std::iota(sorted.begin(), sorted.end(), 0);
    std::ranges::stable_sort(sorted, {}, [&](uint32_t i) { return nodes_[i].partition.order; });

    Partitioning result;
    std::vector<uint32_t> places(nodes_.size());
    for (uint32_t i : sorted) {
      places[i] = static_cast<uint32_t>(result.partitions.size());
      result.partitions.push_back(nodes_[i].partition);
      for (uint32_t successor : nodes_[i].successors) {
        QUIREN_CHECK_LT(nodes_[i].partition.order, nodes_[successor].partition.order);
      }
    }
    for (uint32_t partition : partitionOf_) result.partitionOf.push_back(places[partition]);
    return result;
  }

  const PlannerGraphInfo& graph_;
  llvm::ArrayRef<const Target*> assignment_;
  const qir::ExecutionHintMap& hints_;
  std::vector<uint32_t> partitionOf_;
  std::vector<Node> nodes_;
  std::map<std::tuple<TargetId::Kind, uint8_t, bool>, Group> groups_;
};

}  // namespace

Partitioning BuildPartitions(const PlannerGraphInfo& graph,
                             llvm::ArrayRef<const Target*> assignment,
                             const qir::ExecutionHintMap& hints) {
  return PartitionBuilder(graph, assignment, hints).Build();
}

}  // namespace quiren::compiler
