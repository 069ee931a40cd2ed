#include "compiler/allocator/AdjacencyGraph.h"

#include <algorithm>

namespace quiren::compiler {

AdjacencyGraph::AdjacencyGraph(const std::vector<std::vector<uint32_t>>& neighbors) {
  firstArc_.push_back(0);
  for (const std::vector<uint32_t>& list : neighbors) {
    heads_.insert(heads_.end(), list.begin(), list.end());
    firstArc_.push_back(ArcCount());
  }
  PairArcs();
}

// The tails of the arcs into a node ascend with the arcs, as do the node's neighbours.
void AdjacencyGraph::PairArcs() {
  reverse_.resize(ArcCount());
  std::vector<uint32_t> next(firstArc_.begin(), firstArc_.end() - 1);
  for (uint32_t arc = 0; arc < ArcCount(); ++arc) reverse_[arc] = next[heads_[arc]]++;
}

AdjacencyGraph AdjacencyGraph::Subgraph(std::span<const uint32_t> nodes) const {
  constexpr uint32_t kOutside = ~0u;
  std::vector<uint32_t> number(size(), kOutside);
  for (uint32_t i = 0; i < nodes.size(); ++i) number[nodes[i]] = i;

  AdjacencyGraph graph;
  graph.firstArc_.push_back(0);
  for (uint32_t node : nodes) {
    for (uint32_t neighbor : Neighbors(node)) {
      if (number[neighbor] != kOutside) graph.heads_.push_back(number[neighbor]);
    }
    graph.firstArc_.push_back(graph.ArcCount());
  }
  graph.PairArcs();
  return graph;
}

std::vector<std::vector<uint32_t>> AdjacencyGraph::ConnectedComponents() const {
  std::vector<std::vector<uint32_t>> components;
  std::vector<bool> found(size());
  for (uint32_t start = 0; start < size(); ++start) {
    if (found[start]) continue;
    found[start] = true;
    std::vector<uint32_t> component = {start};
    for (size_t i = 0; i < component.size(); ++i) {
      for (uint32_t neighbor : Neighbors(component[i])) {
        if (found[neighbor]) continue;
        found[neighbor] = true;
        component.push_back(neighbor);
      }
    }
    std::sort(component.begin(), component.end());
    components.push_back(std::move(component));
  }
  return components;
}

}  // namespace quiren::compiler
