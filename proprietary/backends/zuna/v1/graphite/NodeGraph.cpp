#include "proprietary/backends/zuna/v1/graphite/NodeGraph.h"

namespace quiren::zuna::V1_X {

namespace {

constexpr uint32_t kNone = TNode::kNone;

// Returns the nearest node that dominates both `a` and `b`, or is one of them; kNone if there is
// none. `dominator` and `depth` are the members of TNode to use: those for dominators or
// post-dominators.
uint32_t FindCommonDominator(const std::vector<TNode>& nodes, uint32_t a, uint32_t b,
                             uint32_t TNode::*dominator, uint32_t TNode::*depth) {
  while (a != b && a != kNone && b != kNone) {
    uint32_t& deeper = nodes[a].*depth >= nodes[b].*depth ? a : b;
    deeper = nodes[deeper].*dominator;
  }
  return a == b ? a : kNone;
}

// Returns the element of `layers` that is only this node, or the end if the node is in a group.
std::vector<TLayer>::iterator FindSingleNode(std::vector<TLayer>& layers, uint32_t node) {
  const auto found = llvm::partition_point(layers, [=](const TLayer& t) { return t.last < node; });
  return found != layers.end() && found->first == node && !found->IsComposite() ? found
                                                                                : layers.end();
}

}  // namespace

NodeGraph::NodeGraph(qir::Graph& graph) {
  AddNodes(graph);
  FindDominators();
  GroupBranches();
}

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

void NodeGraph::FindDominators() {
  // A node has the dominators that all of its producers have in common.
  for (TNode& node : nodes) {
    bool isFirst = true;
    if (!node.layer) continue;
    for (const qir::Tensor* input : node.layer->GetInputTensors()) {
      const uint32_t producer = FindProducer(input);
      if (producer == kNone) continue;
      node.dominator = std::exchange(isFirst, false)
                           ? producer
                           : FindCommonDominator(nodes, node.dominator, producer, &TNode::dominator,
                                                 &TNode::depth);
    }
    if (node.dominator != kNone) node.depth = nodes[node.dominator].depth + 1;
  }

  // A node has the post-dominators that all users of its results have in common.
  for (TNode& node : llvm::reverse(nodes)) {
    bool isFirst = true;
    const auto addUsers = [&](const qir::Tensor& result) {
      for (const qir::InputLink& use : result.uses) {
        const auto found = indexes_.find(use.user);
        const uint32_t user = found == indexes_.end() ? kNone : found->second;
        node.postDominator = std::exchange(isFirst, false)
                                 ? user
                                 : FindCommonDominator(nodes, node.postDominator, user,
                                                       &TNode::postDominator, &TNode::postDepth);
      }
    };
    if (!node.layer) {
      addUsers(*node.result);
    } else {
      for (const qir::OpResult& result : node.layer->GetOutputs()) addUsers(result);
    }
    if (node.postDominator != kNone) node.postDepth = nodes[node.postDominator].postDepth + 1;
  }
}

uint32_t NodeGraph::CountComputedInputs(const qir::Layer& layer) const {
  return llvm::count_if(layer.GetInputTensors(),
                        [&](const qir::Tensor* input) { return FindProducer(input) != kNone; });
}

// Goes from the last fork to the first, so that branches are grouped before the ones around them.
void NodeGraph::GroupBranches() {
  // Agents walk through the groups recursively, which must not take too much of the stack.
  constexpr uint32_t kMaxDepth = 100;
  uint32_t tooDeep = kNone;  // the last fork whose branches weren't grouped because of this
  for (uint32_t i = 0; i < nodes.size(); ++i) topLevel.push_back({i, i});
  for (uint32_t fork = nodes.size(); fork-- > 0;) {
    // All branches must begin at the fork and meet at the same node.
    const TNode& node = nodes[fork];
    if (!node.result || node.result->HasSingleUse() || node.postDominator == kNone) continue;
    const TNode& joint = nodes[node.postDominator];
    if (joint.dominator != fork || CountComputedInputs(*joint.layer) < 2 ||
        node.postDominator > tooDeep) {
      continue;
    }
    const auto begin = FindSingleNode(topLevel, fork);
    const auto end = FindSingleNode(topLevel, node.postDominator);
    if (begin == topLevel.end() || end == topLevel.end() || end - begin < 2) continue;

    // Replace the nodes between the two by one group.
    TLayer branches{begin[1].first, end[-1].last};
    for (const TLayer& layer : llvm::make_range(begin + 1, end)) {
      branches.depth = std::max(branches.depth, layer.depth + 1);
    }
    if (branches.depth > kMaxDepth) {
      tooDeep = fork;
      continue;
    }
    branches.children.assign(std::make_move_iterator(begin + 1), std::make_move_iterator(end));
    begin[1] = std::move(branches);
    topLevel.erase(begin + 2, end);
  }
}

std::optional<graphite::SuperNode> NodeGraph::MakeSuperNode(uint32_t head, uint32_t first,
                                                            uint32_t last) const {
  if (head >= first || last >= nodes.size()) return std::nullopt;
  std::vector<qir::Layer*> layers;
  for (uint32_t i = first; i <= last; ++i) {
    qir::Layer* layer = nodes[i].layer;
    if (!layer || layer->Is<qir::OutputLayer>() || CountComputedInputs(*layer) == 0) {
      return std::nullopt;
    }
    for (const qir::Tensor* input : layer->GetInputTensors()) {
      const uint32_t producer = FindProducer(input);
      const bool isInside = producer >= first && producer <= last;
      if (producer != kNone && !isInside && input != nodes[head].result) return std::nullopt;
    }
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
