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

// Finds the reverse of each arc: for an arc from node a to node b, the arc from b to a.
//
// E.g. node 5 has the neighbours 2 and 7. The loop first comes to the arc from 2 to 5, later to the
// arc from 7 to 5. The arcs that leave node 5 are stored in the same order: first the arc to 2,
// then the arc to 7. So the first arc that leads to node 5 belongs to the first arc that leaves it,
// the second to the second, and so on.
void AdjacencyGraph::PairArcs() {
  reverse_.resize(ArcCount());
  std::vector<uint32_t> nextArc(firstArc_.begin(), firstArc_.end() - 1);  // by node
  for (uint32_t arc = 0; arc < ArcCount(); ++arc) reverse_[arc] = nextArc[heads_[arc]]++;
}

// Returns the graph of some nodes and the edges between them. The nodes are numbered anew, in the
// order of `nodes`.
//
// An edge is stored as two arcs, one in each direction. `heads_` has the nodes that arcs lead to,
// sorted by the node that they come from, and `firstArc_` tells where the arcs of each node begin.
AdjacencyGraph AdjacencyGraph::Subgraph(std::span<const uint32_t> nodes) const {
  constexpr uint32_t kOutside = ~0u;
  std::vector<uint32_t> newNumbers(size(), kOutside);  // by old number
  for (uint32_t i = 0; i < nodes.size(); ++i) newNumbers[nodes[i]] = i;

  AdjacencyGraph graph;
  graph.firstArc_.push_back(0);
  for (uint32_t node : nodes) {
    for (uint32_t neighbor : Neighbors(node)) {
      if (newNumbers[neighbor] != kOutside) graph.heads_.push_back(newNumbers[neighbor]);
    }
    graph.firstArc_.push_back(graph.ArcCount());
  }
  graph.PairArcs();  // finds the reverse of each arc
  return graph;
}

// Returns the nodes of each part of the graph that no edge joins to the rest. Objects of different
// parts are never in use at the same time, so each part can be laid out by itself.
std::vector<std::vector<uint32_t>> AdjacencyGraph::ConnectedComponents() const {
  std::vector<std::vector<uint32_t>> components;
  std::vector<bool> found(size());
  for (uint32_t start = 0; start < size(); ++start) {
    if (found[start]) continue;

    // The component grows while the loop goes through it.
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
