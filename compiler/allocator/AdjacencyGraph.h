#pragma once

#include <llvm/ADT/Sequence.h>

#include <cstdint>
#include <span>
#include <vector>

namespace quiren::compiler {

// An undirected graph over the numbers 0 to size() - 1: which buffers are alive at the same time.
// Every edge is two arcs, one from each end, so that data about edges fits into plain vectors.
class AdjacencyGraph {
 public:
  // From ascending neighbour lists that agree with each other.
  explicit AdjacencyGraph(const std::vector<std::vector<uint32_t>>& neighbors);

  uint32_t size() const { return static_cast<uint32_t>(firstArc_.size() - 1); }
  uint32_t ArcCount() const { return static_cast<uint32_t>(heads_.size()); }
  std::span<const uint32_t> Neighbors(uint32_t node) const {
    return {heads_.data() + firstArc_[node], heads_.data() + firstArc_[node + 1]};
  }

  // The arcs that leave a node, in the order of its neighbours.
  auto Arcs(uint32_t node) const { return llvm::seq(firstArc_[node], firstArc_[node + 1]); }
  uint32_t Head(uint32_t arc) const { return heads_[arc]; }
  uint32_t Tail(uint32_t arc) const { return heads_[reverse_[arc]]; }

  // The graph of the given nodes, in ascending order, which become 0, 1, 2 and so on.
  AdjacencyGraph Subgraph(std::span<const uint32_t> nodes) const;

  // Each with its nodes in ascending order, the one with the lowest node first.
  std::vector<std::vector<uint32_t>> ConnectedComponents() const;

 private:
  AdjacencyGraph() = default;
  void PairArcs();

  std::vector<uint32_t> firstArc_;
  std::vector<uint32_t> heads_;
  std::vector<uint32_t> reverse_;
};

}  // namespace quiren::compiler
