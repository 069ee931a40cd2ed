#pragma once

#include <llvm/ADT/DenseMap.h>

#include <optional>

#include "compiler/graphite/SuperNode.h"

// How a graph branches and comes together again: a run of layers can be cut as long as everything
// goes in at one end and out at the other.

namespace quiren::zuna {

namespace graphite = compiler::graphite;

namespace V1_X {

// A layer, or an input of the graph: that has no layer. What lies on every way to it, or from it,
// dominates it.
struct TNode {
  static constexpr uint32_t kNone = ~0u;

  qir::Layer* layer = nullptr;
  const qir::Tensor* result = nullptr;                // the first one; null when there is none
  uint32_t dominator = kNone, postDominator = kNone;  // the nearest ones
  uint32_t depth = 0, postDepth = 0;                  // how many there are
};

// Neighbouring nodes: one, or all between a fork and where its branches meet. Branches can fork
// again.
struct TLayer {
  uint32_t first, last;
  std::vector<TLayer> children = {};  // of branches
  uint32_t depth = 0;                 // how many branches are inside of one another

  bool IsComposite() const { return !children.empty(); }
};

class NodeGraph {
 public:
  explicit NodeGraph(qir::Graph& graph);

  // The layers from one node to another, which all read the result of `head` and nothing else from
  // outside, and whose results only the last one hands on. Nothing when they aren't like that.
  std::optional<graphite::SuperNode> MakeSuperNode(uint32_t head, uint32_t first,
                                                   uint32_t last) const;

  std::vector<TNode> nodes;      // in the order of the graph; inputs before their first reader
  std::vector<TLayer> topLevel;  // all of them, with branches taken together

 private:
  void AddNodes(qir::Graph& graph);
  void FindDominators();
  void FoldBranches();
  // The node whose result this is; kNone for constants.
  uint32_t FindProducer(const qir::Tensor* tensor) const;
  uint32_t CountComputedInputs(const qir::Layer& layer) const;

  llvm::DenseMap<const void*, uint32_t> numbers_;  // of layers and of inputs
};

}  // namespace V1_X
}  // namespace quiren::zuna
