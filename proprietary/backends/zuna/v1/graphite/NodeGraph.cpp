#include "proprietary/backends/zuna/v1/graphite/NodeGraph.h"

namespace quiren::zuna::V1_X {

namespace {

constexpr uint32_t kNone = TNode::kNone;

// The nearest node that both have above them, where a node is above itself.
uint32_t FindCommon(const std::vector<TNode>& nodes, uint32_t a, uint32_t b, uint32_t TNode::*above,
                    uint32_t TNode::*depth) {
  while (a != b && a != kNone && b != kNone) {
    uint32_t& deeper = nodes[a].*depth >= nodes[b].*depth ? a : b;
    deeper = nodes[deeper].*above;
  }
  return a == b ? a : kNone;
}

// Of sorted neighbours, the one that is this node alone.
std::vector<TLayer>::iterator FindPlain(std::vector<TLayer>& layers, uint32_t node) {
  const auto found = llvm::partition_point(layers, [=](const TLayer& t) { return t.last < node; });
  return found != layers.end() && found->first == node && !found->IsComposite() ? found
                                                                                : layers.end();
}

}  // namespace

NodeGraph::NodeGraph(qir::Graph& graph) {
  AddNodes(graph);
  FindDominators();
  FoldBranches();
}

void NodeGraph::AddNodes(qir::Graph& graph) {
  const auto add = [&](const void* key, const TNode& node) {
    if (numbers_.try_emplace(key, nodes.size()).second) nodes.push_back(node);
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
  const auto node = key ? numbers_.find(key) : numbers_.end();
  return node == numbers_.end() ? kNone : node->second;
}

void NodeGraph::FindDominators() {
  for (TNode& node : nodes) {
    bool isFirst = true;
    if (!node.layer) continue;
    for (const qir::Tensor* input : node.layer->GetInputTensors()) {
      const uint32_t producer = FindProducer(input);
      if (producer == kNone) continue;
      node.dominator = std::exchange(isFirst, false) ? producer
                                                     : FindCommon(nodes, node.dominator, producer,
                                                                  &TNode::dominator, &TNode::depth);
    }
    if (node.dominator != kNone) node.depth = nodes[node.dominator].depth + 1;
  }
  for (TNode& node : llvm::reverse(nodes)) {
    bool isFirst = true;
    const auto add = [&](const qir::Tensor& result) {
      for (const qir::InputLink& use : result.uses) {
        const auto found = numbers_.find(use.user);
        const uint32_t user = found == numbers_.end() ? kNone : found->second;
        node.postDominator = std::exchange(isFirst, false)
                                 ? user
                                 : FindCommon(nodes, node.postDominator, user,
                                              &TNode::postDominator, &TNode::postDepth);
      }
    };
    if (!node.layer) {
      add(*node.result);
    } else {
      for (const qir::OpResult& result : node.layer->GetOutputs()) add(result);
    }
    if (node.postDominator != kNone) node.postDepth = nodes[node.postDominator].postDepth + 1;
  }
}

uint32_t NodeGraph::CountComputedInputs(const qir::Layer& layer) const {
  return llvm::count_if(layer.GetInputTensors(),
                        [&](const qir::Tensor* input) { return FindProducer(input) != kNone; });
}

// From the last fork to the first, so that branches inside of others come before them.
void NodeGraph::FoldBranches() {
  constexpr uint32_t kDeepest = 100;  // those who walk through branches of branches call themselves
  uint32_t tooDeep = kNone;           // the last fork that stayed as it was; others may enclose it
  for (uint32_t i = 0; i < nodes.size(); ++i) topLevel.push_back({i, i});
  for (uint32_t fork = nodes.size(); fork-- > 0;) {
    const TNode& node = nodes[fork];
    if (!node.result || node.result->HasSingleUse() || node.postDominator == kNone) continue;
    const TNode& joint = nodes[node.postDominator];
    if (joint.dominator != fork || CountComputedInputs(*joint.layer) < 2 ||
        node.postDominator > tooDeep) {
      continue;
    }
    const auto begin = FindPlain(topLevel, fork), end = FindPlain(topLevel, node.postDominator);
    if (begin == topLevel.end() || end == topLevel.end() || end - begin < 2) continue;
    TLayer branches{begin[1].first, end[-1].last};
    for (const TLayer& layer : llvm::make_range(begin + 1, end)) {
      branches.depth = std::max(branches.depth, layer.depth + 1);
    }
    if (branches.depth > kDeepest) {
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
  graphite::SuperNode node(layers);
  const auto staysInside = [](const graphite::SuperNode::Member& member) {
    return !member.isOutput && !member.readers.empty();
  };
  if (!llvm::all_of(llvm::ArrayRef(node.members).drop_back(), staysInside)) return std::nullopt;
  return node;
}

}  // namespace quiren::zuna::V1_X
