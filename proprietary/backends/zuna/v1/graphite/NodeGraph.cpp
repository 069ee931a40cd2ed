#include "proprietary/backends/zuna/v1/graphite/NodeGraph.h"

namespace quiren::zuna::V1_X {

namespace {

constexpr uint32_t kNone = TNode::kNone;

// Returns the nearest node that dominates both `a` and `b`, or is one of them; kNone if there is
// none. `dominator` and `depth` are the members of TNode to use: those for dominators or
// post-dominators.
uint32_t FindCommonDominator(const std::vector<TNode>& nodes, uint32_t a, uint32_t b,
                             uint32_t TNode::* dominator, uint32_t TNode::* depth) {
  while (a != b && a != kNone && b != kNone) {
    uint32_t& deeper = nodes[a].*depth >= nodes[b].*depth ? a : b;
    deeper = nodes[deeper].*dominator;
  }
  return a == b ? a : kNone;
}

// Returns the nearest node that dominates all of these, or kNone if there is none.
uint32_t FindCommonDominator(const std::vector<TNode>& nodes, llvm::ArrayRef<uint32_t> dominated,
                             uint32_t TNode::* dominator, uint32_t TNode::* depth) {
  if (dominated.empty()) return kNone;
  uint32_t common = dominated.front();
  for (const uint32_t node : dominated.drop_front()) {
    common = FindCommonDominator(nodes, common, node, dominator, depth);
  }
  return common;
}

// Returns the element of `layers` that is only this node, or the end if the node is in a group.
std::vector<TLayer>::iterator FindSingleNode(std::vector<TLayer>& layers, uint32_t node) {
  const auto found = llvm::partition_point(layers, [=](const TLayer& t) { return t.last < node; });
  return found != layers.end() && found->first == node && !found->IsComposite() ? found
                                                                                : layers.end();
}

// Returns how deep a group of these layers is: one level deeper than the deepest group in it.
uint32_t GetGroupDepth(llvm::ArrayRef<TLayer> children) {
  uint32_t depth = 0;
  for (const TLayer& child : children) depth = std::max(depth, child.depth + 1);
  return depth;
}

}  // namespace

NodeGraph::NodeGraph(qir::Graph& graph) {
  AddNodes(graph);
  FindDominators();
  GroupBranches();
}

// Makes a node of each layer, and one of each input of the graph that a layer reads.
void NodeGraph::AddNodes(qir::Graph& graph) {
  const auto add = [&](const void* key, const TNode& node) {
    if (indexes_.try_emplace(key, nodes.size()).second) nodes.push_back(node);
  };

  for (qir::Layer& layer : graph) {
    for (const qir::Tensor* input : layer.GetInputTensors()) {
      if (input && input->IsInput()) add(input, {.result = input});
    }
    add(&layer, {&layer, layer.GetNumOutputs() == 0 ? nullptr : layer.GetOutput()});
  }
}

uint32_t NodeGraph::FindProducer(const qir::Tensor* tensor) const {
  if (!tensor) return kNone;
  const void* key = tensor->IsInput() ? static_cast<const void*>(tensor) : tensor->GetProducer();
  const auto node = key ? indexes_.find(key) : indexes_.end();
  return node == indexes_.end() ? kNone : node->second;
}

// A node is dominated by the nodes that lie on every path from the inputs of the graph to it, and
// post-dominated by those on every path from it to the outputs. This finds the nearest of each.
// Where a node's result goes to several branches, its nearest post-dominator is the node where they
// meet again.
void NodeGraph::FindDominators() {
  // A node has the dominators that all of its producers have in common.
  for (TNode& node : nodes) {
    if (!node.layer) continue;
    llvm::SmallVector<uint32_t, 4> producers;
    for (const qir::Tensor* input : node.layer->GetInputTensors()) {
      const uint32_t producer = FindProducer(input);
      if (producer != kNone) producers.push_back(producer);
    }
    node.dominator = FindCommonDominator(nodes, producers, &TNode::dominator, &TNode::depth);
    if (node.dominator != kNone) node.depth = nodes[node.dominator].depth + 1;
  }

  // A node has the post-dominators that all users of its results have in common.
  for (TNode& node : llvm::reverse(nodes)) {
    llvm::SmallVector<uint32_t, 4> users;
    const auto addUsers = [&](const qir::Tensor& result) {
      for (const qir::InputLink& use : result.uses) {
        const auto found = indexes_.find(use.user);
        users.push_back(found == indexes_.end() ? kNone : found->second);
      }
    };
    if (!node.layer) {
      addUsers(*node.result);
    } else {
      for (const qir::OpResult& result : node.layer->GetOutputs()) addUsers(result);
    }
    node.postDominator =
        FindCommonDominator(nodes, users, &TNode::postDominator, &TNode::postDepth);
    if (node.postDominator != kNone) node.postDepth = nodes[node.postDominator].postDepth + 1;
  }
}

uint32_t NodeGraph::CountComputedInputs(const qir::Layer& layer) const {
  return llvm::count_if(layer.GetInputTensors(),
                        [&](const qir::Tensor* input) { return FindProducer(input) != kNone; });
}

// Returns the node at which the branches behind the node `fork` meet again. Returns kNone if there
// are no branches, or if they aren't closed: other nodes lead into them or out of them.
uint32_t NodeGraph::FindJoint(uint32_t fork) const {
  const qir::Tensor* result = nodes[fork].result;
  const uint32_t joint = nodes[fork].postDominator;
  if (!result || result->HasSingleUse() || joint == kNone) return kNone;

  const bool areBranchesClosed =
      nodes[joint].dominator == fork && CountComputedInputs(*nodes[joint].layer) >= 2;
  return areBranchesClosed ? joint : kNone;
}

// Groups the nodes of branches that meet again. A fork is a node whose result goes to several
// branches. Where these meet again at a single node, the joint, this makes one group of all nodes
// between the two. Goes from the last fork to the first, so that branches are grouped before the
// ones around them.
void NodeGraph::GroupBranches() {
  // Agents walk through the groups recursively, which must not take too much of the stack.
  constexpr uint32_t kMaxDepth = 100;
  uint32_t ungroupedFork = kNone;  // the latest fork whose group would have been too deep

  // At first, `topLevel` has each node by itself.
  for (uint32_t i = 0; i < nodes.size(); ++i) topLevel.push_back({i, i});

  // Then groups replace the nodes in them.
  for (uint32_t fork = nodes.size(); fork-- > 0;) {
    const uint32_t joint = FindJoint(fork);
    if (joint == kNone) continue;
    if (joint > ungroupedFork) continue;  // this group would contain the one that was too deep

    // Find the layers between the fork and the joint, unless one of these is itself in a group.
    const auto forkLayer = FindSingleNode(topLevel, fork);
    const auto jointLayer = FindSingleNode(topLevel, joint);
    if (forkLayer == topLevel.end() || jointLayer == topLevel.end()) continue;
    const auto begin = forkLayer + 1, end = jointLayer;
    if (begin >= end) continue;

    // Replace these layers by one group.
    TLayer group{begin->first, std::prev(end)->last};
    group.depth = GetGroupDepth({&*begin, static_cast<size_t>(end - begin)});
    if (group.depth > kMaxDepth) {
      ungroupedFork = fork;
      continue;
    }
    group.children.assign(std::make_move_iterator(begin), std::make_move_iterator(end));
    *begin = std::move(group);
    topLevel.erase(begin + 1, end);
  }
}

// Returns the layers of the nodes from `first` to `last` as a supernode: layers that can be
// computed together, tile by tile. For that, they may only read constants, each other's results and
// that of node `head`, and only the result of the last one may be used outside. Returns
// std::nullopt if that isn't so.
std::optional<graphite::SuperNode> NodeGraph::MakeSuperNode(uint32_t head, uint32_t first,
                                                            uint32_t last) const {
  if (head >= first || last >= nodes.size()) return std::nullopt;

  std::vector<qir::Layer*> layers;
  for (uint32_t i = first; i <= last; ++i) {
    qir::Layer* layer = nodes[i].layer;
    if (!layer || layer->Is<qir::OutputLayer>() || CountComputedInputs(*layer) == 0) {
      return std::nullopt;
    }

    const auto mayRead = [&](const qir::Tensor* input) {
      const uint32_t producer = FindProducer(input);
      const bool isConstant = producer == kNone;
      const bool isInside = producer >= first && producer <= last;
      return isConstant || isInside || input == nodes[head].result;
    };
    if (!llvm::all_of(layer->GetInputTensors(), mayRead)) return std::nullopt;
    layers.push_back(layer);
  }

  // Only the last layer may have a result that is used outside.
  graphite::SuperNode node(layers);
  const auto staysInside = [](const graphite::SuperNode::Member& member) {
    return !member.isOutput && !member.readers.empty();
  };
  if (!llvm::all_of(llvm::ArrayRef(node.members).drop_back(), staysInside)) return std::nullopt;
  return node;
}

}  // namespace quiren::zuna::V1_X
