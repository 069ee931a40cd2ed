#pragma once

#include <llvm/ADT/DenseMap.h>

#include <optional>

#include "compiler/graphite/SuperNode.h"

// How a graph branches and comes together again. A run of layers can be cut into tiles if it reads
// the result of a single layer before it, and only its last result is used behind it. Dominators
// help to find such runs.

namespace quiren::zuna {

namespace graphite = compiler::graphite;

namespace V1_X {

// A layer, or an input of the graph.
//
// A node is dominated by the nodes that lie on every path from the inputs to it, and post-dominated
// by those on every path from it to the outputs.
struct TNode {
  static constexpr uint32_t kNone = ~0u;

  qir::Layer* layer = nullptr;          // nullptr for an input
  const qir::Tensor* result = nullptr;  // the input, or the layer's first result if it has any
  uint32_t dominator = kNone, postDominator = kNone;  // the index of the nearest one, or kNone
  uint32_t depth = 0, postDepth = 0;                  // how many dominators the node has
};

// A single node, or a group: all nodes that NodeGraph::nodes lists between a fork and the node
// where its branches meet, without these two. The branches can contain further forks.
struct TLayer {
  uint32_t first, last;               // indexes of nodes
  std::vector<TLayer> children = {};  // the nodes in between; empty for a single node
  uint32_t depth = 0;                 // how many levels of children there are

  bool IsComposite() const { return !children.empty(); }
};

class NodeGraph {
 public:
  explicit NodeGraph(qir::Graph& graph);

  // Returns the layers from node `first` to node `last` as a supernode. Returns std::nullopt unless
  // all of this is true:
  //   - There is at least one such node, and no input or output of the graph is among them.
  //   - Each layer reads the result of node `head` or of another one of these layers, and nothing
  //     else but constants.
  //   - Only the result of `last` is read by layers outside. The result of each other layer is read
  //     by at least one of these layers.
  std::optional<graphite::SuperNode> MakeSuperNode(uint32_t head, uint32_t first,
                                                   uint32_t last) const;

  std::vector<TNode> nodes;      // in the order of the graph; an input precedes its first reader
  std::vector<TLayer> topLevel;  // all nodes in the same order, with those of branches grouped

 private:
  // The constructor calls these three functions in this order. The first one sets `nodes`, the
  // second one their dominators, and the third one `topLevel`.
  void AddNodes(qir::Graph& graph);
  void FindDominators();
  void GroupBranches();
  // Returns the node at which the branches behind a node meet again. Returns kNone if there are no
  // branches, or if they aren't closed: other nodes lead into them or out of them.
  uint32_t FindJoint(uint32_t fork) const;

  // Returns the index of the node that has the tensor as a result. Returns kNone if there is none,
  // for example for a constant.
  uint32_t FindProducer(const qir::Tensor* tensor) const;
  // Returns the nodes whose results a layer reads, without constants.
  llvm::SmallVector<uint32_t, 4> GetProducers(const qir::Layer& layer) const;
  // Returns the nodes that read a result of this node. A user outside the graph is kNone.
  llvm::SmallVector<uint32_t, 4> GetUsers(const TNode& node) const;
  // Returns how many operands of the layer are inputs of the graph or results of its layers.
  uint32_t CountComputedInputs(const qir::Layer& layer) const;
  // Returns whether the layer reads the result of node `head` or of a node from `first` to `last`,
  // and nothing else but constants.
  bool ReadsOnlyFrom(const qir::Layer& layer, uint32_t head, uint32_t first, uint32_t last) const;

  llvm::DenseMap<const void*, uint32_t> indexes_;  // the node of each layer and each input tensor
};

}  // namespace V1_X
}  // namespace quiren::zuna
