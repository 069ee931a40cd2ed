#include "proprietary/backends/zuna/v1/graphite/NodeGraph.h"

namespace quiren::zuna::V1_X {

namespace {

constexpr uint32_t kNone = TNode::kNone;

// FindDominators builds two trees of the same nodes, and this is one of them. In the first tree,
// the parent of a node is its nearest dominator. In the second tree, it is the nearest
// post-dominator. `parent` and `depth` say which members of a node belong to this tree.
struct DominatorTree {
  std::vector<TNode>& nodes;
  uint32_t TNode::* parent;  // the member that holds the index of the parent
  uint32_t TNode::* depth;

  // Inserts a node below the nearest common ancestor of its neighbours, which must be in the tree
  // already. The neighbours are its producers or, for post-dominators, its users. If one of them is
  // kNone, the node has no parent.
  void Insert(TNode& node, llvm::ArrayRef<uint32_t> neighbours) const {
    if (neighbours.empty()) return;
    uint32_t common = neighbours.front();
    for (const uint32_t neighbour : neighbours.drop_front()) {
      common = FindCommonAncestor(common, neighbour);
    }
    node.*parent = common;
    if (common != kNone) node.*depth = nodes[common].*depth + 1;
  }

  // Returns the nearest common ancestor of two nodes, which can be one of them, or kNone if there
  // is none.
  uint32_t FindCommonAncestor(uint32_t a, uint32_t b) const {
    while (a != b && a != kNone && b != kNone) {
      uint32_t& deeper = nodes[a].*depth >= nodes[b].*depth ? a : b;
      deeper = nodes[deeper].*parent;
    }
    return a == b ? a : kNone;
  }
};

// Returns the element of `layers` that stands for this node alone, or `layers.end()` if the node is
// part of a group.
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

// Replaces the elements from `begin` up to `end` of `layers` by a single group that contains them.
// Returns false, and changes nothing, if groups would be nested too deeply in it.
bool ReplaceByGroup(std::vector<TLayer>& layers, std::vector<TLayer>::iterator begin,
                    std::vector<TLayer>::iterator end) {
  constexpr uint32_t kMaxDepth = 100;  // agents walk through the groups recursively
  TLayer group{begin->first, std::prev(end)->last};
  group.depth = GetGroupDepth({&*begin, static_cast<size_t>(end - begin)});
  if (group.depth > kMaxDepth) return false;

  group.children.assign(std::make_move_iterator(begin), std::make_move_iterator(end));
  *begin = std::move(group);
  layers.erase(begin + 1, end);
  return true;
}

// Replaces the nodes between two others by a single group. Does nothing if there are none, or if
// one of the two others is itself in a group. Returns false if groups would be nested too deeply.
bool GroupNodesBetween(std::vector<TLayer>& layers, uint32_t fork, uint32_t joint) {
  const auto forkElement = FindSingleNode(layers, fork);
  const auto jointElement = FindSingleNode(layers, joint);
  if (forkElement == layers.end() || jointElement == layers.end()) return true;
  const auto begin = forkElement + 1;
  return begin >= jointElement || ReplaceByGroup(layers, begin, jointElement);
}

// Returns whether only the last layer's result can be used outside the supernode. The result of
// each other layer must be used inside the supernode, and nowhere else.
bool HasSingleResult(const graphite::SuperNode& node) {
  const auto staysInside = [](const graphite::SuperNode::Member& member) {
    return !member.isOutput && !member.readers.empty();
  };
  return llvm::all_of(llvm::ArrayRef(node.members).drop_back(), staysInside);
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

// Returns the nodes whose results a layer reads. Constants have no node, and are left out.
llvm::SmallVector<uint32_t, 4> NodeGraph::GetProducers(const qir::Layer& layer) const {
  llvm::SmallVector<uint32_t, 4> producers;
  for (const qir::Tensor* input : layer.GetInputTensors()) {
    const uint32_t producer = FindProducer(input);
    if (producer != kNone) producers.push_back(producer);
  }
  return producers;
}

// Returns the nodes that read a result of this node. A user outside the graph counts as kNone.
llvm::SmallVector<uint32_t, 4> NodeGraph::GetUsers(const TNode& node) const {
  llvm::SmallVector<uint32_t, 4> users;
  const auto addUsers = [&](const qir::Tensor& result) {
    for (const qir::InputLink& use : result.uses) {
      const auto found = indexes_.find(use.user);
      users.push_back(found == indexes_.end() ? kNone : found->second);
    }
  };
  if (!node.layer) {
    addUsers(*node.result);  // an input of the graph
  } else {
    for (const qir::OpResult& result : node.layer->GetOutputs()) addUsers(result);
  }
  return users;
}

// Finds up to two nodes for each node: its dominator, the nearest one through which all paths from
// the inputs to it lead, and its post-dominator, the nearest one through which all paths from it to
// the outputs lead.
void NodeGraph::FindDominators() {
  // Each node lies behind its producers, so these are in the tree already.
  const DominatorTree dominators{nodes, &TNode::dominator, &TNode::depth};
  for (TNode& node : nodes) {
    if (node.layer) dominators.Insert(node, GetProducers(*node.layer));
  }
  // Post-dominators depend on the nodes that read a node's results. These lie behind the node, so
  // go from the last node to the first.
  const DominatorTree postDominators{nodes, &TNode::postDominator, &TNode::postDepth};
  for (TNode& node : llvm::reverse(nodes)) postDominators.Insert(node, GetUsers(node));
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

// Groups the nodes of branches that meet again: those between a fork, whose result goes to several
// branches, and the joint, where these meet. Groups can contain other groups.
void NodeGraph::GroupBranches() {
  for (uint32_t i = 0; i < nodes.size(); ++i) topLevel.push_back({i, i});  // each node alone

  // A fork whose branches couldn't be grouped, because they were nested too deeply. If there are
  // several such forks behind `fork`, this is the nearest one.
  std::optional<uint32_t> tooDeepFork;

  // Begin with the last fork, so that inner branches are grouped before the outer ones around them.
  for (uint32_t fork = nodes.size(); fork-- > 0;) {
    const uint32_t joint = FindJoint(fork);
    if (joint == kNone) continue;  // there is nothing to group

    // If `tooDeepFork` lies between `fork` and `joint`, a group of the nodes between them would
    // contain branches that are nested too deeply already. So don't make this group.
    const bool containsTooDeepFork = tooDeepFork && *tooDeepFork < joint;
    if (containsTooDeepFork) continue;

    const bool isNestedTooDeeply = !GroupNodesBetween(topLevel, fork, joint);
    if (isNestedTooDeeply) tooDeepFork = fork;
  }
}

// Returns whether the layer reads the result of node `head` or of a node from `first` to `last`,
// and nothing else but constants.
bool NodeGraph::ReadsOnlyFrom(const qir::Layer& layer, uint32_t head, uint32_t first,
                              uint32_t last) const {
  const auto mayRead = [&](const qir::Tensor* operand) {
    const uint32_t producer = FindProducer(operand);
    const bool hasNode = producer != kNone;  // constants have none
    const bool isInside = producer >= first && producer <= last;
    return !hasNode || isInside || operand == nodes[head].result;
  };
  return CountComputedInputs(layer) != 0 && llvm::all_of(layer.GetInputTensors(), mayRead);
}

// Returns the layers from node `first` to node `last` as a supernode, which can be computed tile by
// tile. Returns std::nullopt unless all of this is true:
//   - There is at least one such node, and no input or output of the graph is among them.
//   - Each layer reads the result of node `head` or of another one of these layers, and nothing
//     else but constants.
//   - Only the result of `last` is read by layers outside. The result of each other layer is read
//     by at least one of these layers.
std::optional<graphite::SuperNode> NodeGraph::MakeSuperNode(uint32_t head, uint32_t first,
                                                            uint32_t last) const {
  if (head >= first || first > last || last >= nodes.size()) return std::nullopt;
  std::vector<qir::Layer*> layers;
  for (uint32_t i = first; i <= last; ++i) {
    qir::Layer* layer = nodes[i].layer;
    const bool isInputOrOutput = !layer || layer->Is<qir::OutputLayer>();
    if (isInputOrOutput || !ReadsOnlyFrom(*layer, head, first, last)) return std::nullopt;
    layers.push_back(layer);
  }

  graphite::SuperNode node(layers);
  if (!HasSingleResult(node)) return std::nullopt;
  return node;
}

}  // namespace quiren::zuna::V1_X
