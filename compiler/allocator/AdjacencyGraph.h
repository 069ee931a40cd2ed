#pragma once

#include <llvm/ADT/Sequence.h>

#include <cstdint>
#include <span>
#include <vector>

namespace quiren::compiler {

// An undirected graph whose nodes are the numbers from 0 to size() - 1. Nodes stand for objects,
// and edges join any two that can be in use at the same time.
//
// Each edge is stored as two arcs, one from each of its nodes to the other. Arcs are numbered, so
// that data about them can lie in a vector.
class AdjacencyGraph {
 public:
  // `neighbors` lists the neighbours of each node in ascending order. When it lists b for a, it
  // must also list a for b.
  explicit AdjacencyGraph(const std::vector<std::vector<uint32_t>>& neighbors);

  uint32_t size() const { return static_cast<uint32_t>(firstArc_.size() - 1); }
  uint32_t ArcCount() const { return static_cast<uint32_t>(heads_.size()); }
  std::span<const uint32_t> Neighbors(uint32_t node) const {
    return {heads_.data() + firstArc_[node], heads_.data() + firstArc_[node + 1]};
  }

  // Returns the arcs that leave a node, in the order of its neighbours.
  auto Arcs(uint32_t node) const { return llvm::seq(firstArc_[node], firstArc_[node + 1]); }
  // An arc leads from its tail to its head.
  uint32_t Head(uint32_t arc) const { return heads_[arc]; }
  uint32_t Tail(uint32_t arc) const { return heads_[reverse_[arc]]; }

  // Returns the graph of some nodes and the edges between them. `nodes` must ascend; nodes[i]
  // becomes node i.
  AdjacencyGraph Subgraph(std::span<const uint32_t> nodes) const;

  // Returns the nodes of each connected part of the graph, in ascending order. The parts are in the
  // order of their first nodes.
  std::vector<std::vector<uint32_t>> ConnectedComponents() const;

 private:
  AdjacencyGraph() = default;
  // Fills `reverse_`: for each arc from node a to node b, finds the arc from b to a.
  void PairArcs();

  // The arcs that leave a node begin with the arc firstArc_[node], and end before the arc
  // firstArc_[node + 1]. So there is one element more than there are nodes.
  std::vector<uint32_t> firstArc_;
  std::vector<uint32_t> heads_;    // by arc: the node that it leads to
  std::vector<uint32_t> reverse_;  // by arc: the other arc of the same edge
};

}  // namespace quiren::compiler
