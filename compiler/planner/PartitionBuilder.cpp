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

// Each partition has a number, its order, and partitions run by ascending order. A layer can't join
// a partition with a lower order than one that the layer reads from. For example, a layer that
// reads from a partition of order 3 can join one of order 3 or 4, but not one of order 2.
//
// An OrderList can have these values instead of a partition's order:
constexpr int32_t kClosed = -1;                                      // no layer can join
constexpr int32_t kOpenToAll = std::numeric_limits<int32_t>::max();  // the order doesn't matter

// A list with a number for each partition of a group: the partition's order, kClosed or kOpenToAll.
// FindFirst() finds the first number that is high enough, in logarithmic time.
class OrderList {
 public:
  // Returns the index of the new element.
  size_t Append(int32_t order) {
    if (size_ == leaves_) {  // the tree is full: build one with twice as many leaves
      std::vector<int32_t> orders(tree_.begin() + leaves_, tree_.end());
      leaves_ *= 2;
      tree_.assign(2 * leaves_, kClosed);
      for (size_t i = 0; i < size_; ++i) Set(i, orders[i]);
    }
    Set(size_, order);
    return size_++;
  }

  void Set(size_t index, int32_t order) {
    size_t node = index + leaves_;
    tree_[node] = order;
    while (node /= 2) tree_[node] = std::max(tree_[2 * node], tree_[2 * node + 1]);
  }

  // Returns the index of the first element that is `minOrder` or higher, or std::nullopt if there
  // is none.
  std::optional<size_t> FindFirst(int32_t minOrder) const {
    if (tree_[1] < minOrder) return std::nullopt;
    size_t node = 1;
    while (node < leaves_) {
      const size_t left = 2 * node;
      node = tree_[left] >= minOrder ? left : left + 1;
    }
    return node - leaves_;
  }

 private:
  size_t size_ = 0;
  size_t leaves_ = 1;

  // A binary tree, whose leaves are the elements of the list: a number for each partition. The root
  // is at 1, and the children of node i are at 2i and 2i+1. Every node above the leaves has the
  // highest number below it.
  std::vector<int32_t> tree_ = {kClosed, kClosed};
};

class PartitionBuilder {
 public:
  PartitionBuilder(const PlannerGraphInfo& graph, llvm::ArrayRef<const Target*> assignment,
                   const qir::ExecutionHintMap& hints)
      : graph_(graph), assignment_(assignment), hints_(hints), partitionOf_(graph.size()) {}

  Partitioning Build() {
    for (uint32_t layer : graph_.order) PlaceLayer(layer);
    return SortPartitions();
  }

 private:
  // Partitions with the same target and the same hint group. Either all of them are for If and
  // While layers, or none of them. An OutputLayer can be in any partition: it joins the partition
  // of the layer that it reads from.
  struct Group {
    std::vector<uint32_t> partitions;
    OrderList orders;  // for each of `partitions`, see GetOrderToJoin
  };
  // A partition while it is being built.
  struct Node {
    Partition partition;
    Group* group;
    size_t indexInGroup;
    bool isClosed = false;                  // takes no more layers but OutputLayers
    bool onlySynchronizes = true;           // has no other layers than WaitLayers and WakeLayers
    std::vector<uint32_t> successors = {};  // partitions that read from this one
  };

  // Puts the layer into a partition. All layers that it reads from have one already.
  void PlaceLayer(uint32_t layer) {
    const qir::Layer& qirLayer = *graph_.layers[layer];

    const auto predecessors = GetPredecessors(layer);
    if (qirLayer.Is<qir::OutputLayer>()) {
      partitionOf_[layer] = predecessors.front();
      return;
    }
    const uint32_t joined = ChoosePartition(layer, predecessors);
    partitionOf_[layer] = joined;

    // The layer can also read from other partitions than `joined`. They must run before `joined`,
    // so its order must be higher than theirs.
    int32_t order = nodes_[joined].partition.order;
    for (uint32_t predecessor : predecessors) {
      if (predecessor == joined) continue;
      nodes_[predecessor].successors.push_back(joined);
      order = std::max(order, nodes_[predecessor].partition.order + 1);
    }
    if (!qirLayer.Is<qir::WaitLayer, qir::WakeLayer>()) nodes_[joined].onlySynchronizes = false;
    // How many boxes these layers return is known only when they have run. So the layers that read
    // the boxes have to run in another step, and this partition takes no more layers.
    if (qirLayer.Is<qir::BoxNmsLimitLayer, qir::GenerateProposalsLayer>()) {
      nodes_[joined].isClosed = true;
    }
    RaiseOrder(joined, order);
  }

  // Returns the partitions that the layer reads from: ascending, and without duplicates.
  llvm::SmallVector<uint32_t, 4> GetPredecessors(uint32_t layer) const {
    llvm::SmallVector<uint32_t, 4> predecessors;
    for (uint32_t producer : graph_.producers[layer]) {
      predecessors.push_back(partitionOf_[producer]);
    }
    std::ranges::sort(predecessors);
    predecessors.erase(std::unique(predecessors.begin(), predecessors.end()), predecessors.end());
    return predecessors;
  }

  // Returns the partition that the layer should join. Makes a new one if there is none for it.
  // `predecessors` are the partitions that the layer reads from.
  uint32_t ChoosePartition(uint32_t layer, llvm::ArrayRef<uint32_t> predecessors) {
    const qir::Layer& qirLayer = *graph_.layers[layer];
    // If and While layers have partitions of their own. The reason is that a step with dynamic
    // shapes is stored together with its graph, and a stored graph can't refer to other graphs, as
    // these layers do.
    Group& group = groups_[{assignment_[layer]->GetKind(), hints_.GetHintGroup(qirLayer),
                            qirLayer.Is<qir::ControlFlowBase>()}];

    // The layer normally can't join a partition with a lower order than one of `predecessors`. The
    // predecessor might depend on that partition, and then each of the two would have to run before
    // the other.
    int32_t minOrder = 0;
    for (uint32_t predecessor : predecessors) {
      minOrder = std::max(minOrder, nodes_[predecessor].partition.order);
    }

    // Choose the first partition that is possible, but prefer one that the layer reads from.
    const std::optional<size_t> first = group.orders.FindFirst(minOrder);
    if (!first) return AddPartition(assignment_[layer], group);
    const uint32_t candidate = group.partitions[*first];
    if (llvm::is_contained(predecessors, candidate)) return candidate;
    for (uint32_t predecessor : llvm::reverse(predecessors)) {
      const Node& node = nodes_[predecessor];
      if (node.group == &group && GetOrderToJoin(node) >= minOrder) return predecessor;
    }
    return candidate;
  }

  // Adds an empty partition to a group, and returns its index in `nodes_`.
  uint32_t AddPartition(const Target* target, Group& group) {
    const auto partition = static_cast<uint32_t>(nodes_.size());
    nodes_.push_back({{target, /*order=*/0}, &group, group.orders.Append(0)});
    group.partitions.push_back(partition);
    return partition;
  }

  // Returns the number that Group::orders stores for a partition. By this number, ChoosePartition()
  // knows whether a layer can join the partition. The number is kClosed if no layer can join, or
  // kOpenToAll if any layer can. Otherwise it is the partition's order.
  int32_t GetOrderToJoin(const Node& node) const {
    if (node.isClosed) return kClosed;
    // A partition with only WaitLayers and WakeLayers has no results that another partition reads.
    // So any layer can join it: if necessary, RaiseOrder() lets the partition run later. This is
    // only allowed if there are execution hints.
    return node.onlySynchronizes && !hints_.empty() ? kOpenToAll : node.partition.order;
  }

  // Sets the order of a partition to `order`, which isn't lower than before. Partitions run by
  // ascending order, so this function also raises the orders of the partitions that read from this
  // one, where necessary. Call it whenever a layer has joined the partition, even if the order
  // stays the same, because it also updates Group::orders.
  void RaiseOrder(uint32_t partition, int32_t order) {
    // The partitions whose order must still be raised. The key is the old order and the partition,
    // the value is the new order. The loop visits the partition with the lowest old order first,
    // and then only adds partitions with a higher old order. So it visits no partition twice.
    std::map<std::pair<int32_t, uint32_t>, int32_t> pending = {
        {{nodes_[partition].partition.order, partition}, order}};
    while (!pending.empty()) {
      const auto lowest = pending.begin();
      Node& node = nodes_[lowest->first.second];
      const int32_t raised = lowest->second;
      pending.erase(lowest);

      node.partition.order = raised;
      node.group->orders.Set(node.indexInGroup, GetOrderToJoin(node));
      for (uint32_t successor : node.successors) {
        const int32_t current = nodes_[successor].partition.order;
        if (current > raised) continue;
        int32_t& newOrder = pending[{current, successor}];
        newOrder = std::max(newOrder, raised + 1);
      }
    }
  }

  // Returns the partitions, sorted by their number `order`. They can run one after the other like
  // this, since each has a higher number than the partitions that it reads from.
  Partitioning SortPartitions() {
    std::vector<uint32_t> sorted(nodes_.size());
    std::iota(sorted.begin(), sorted.end(), 0);
    std::ranges::stable_sort(sorted, {}, [&](uint32_t i) { return nodes_[i].partition.order; });

    // Store the partitions in this order, and for each layer the new position of its partition.
    Partitioning result;
    std::vector<uint32_t> newPositions(nodes_.size());
    for (uint32_t i : sorted) {
      newPositions[i] = static_cast<uint32_t>(result.partitions.size());
      result.partitions.push_back(nodes_[i].partition);
      for (uint32_t successor : nodes_[i].successors) {
        QUIREN_CHECK_LT(nodes_[i].partition.order, nodes_[successor].partition.order);
      }
    }
    for (uint32_t partition : partitionOf_) result.partitionOf.push_back(newPositions[partition]);
    return result;
  }

  const PlannerGraphInfo& graph_;
  llvm::ArrayRef<const Target*> assignment_;
  const qir::ExecutionHintMap& hints_;
  std::vector<uint32_t> partitionOf_;  // for each layer, its partition as an index of nodes_
  std::vector<Node> nodes_;

  // By target, hint group, and whether the layers are If and While layers.
  std::map<std::tuple<TargetId::Kind, uint8_t, bool>, Group> groups_;
};

}  // namespace

Partitioning BuildPartitions(const PlannerGraphInfo& graph,
                             llvm::ArrayRef<const Target*> assignment,
                             const qir::ExecutionHintMap& hints) {
  return PartitionBuilder(graph, assignment, hints).Build();
}

}  // namespace quiren::compiler
