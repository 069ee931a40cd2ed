#pragma once

#include <mlir/Dialect/Func/IR/FuncOps.h>

#include <vector>

// Finds out which flows of a function must run before which others.

namespace quiren::zuna::V3_0 {

// A graph whose nodes have the numbers from 0 on. An edge says that one node must come before
// another.
class Precedence {
 public:
  using Numbers = llvm::SmallVector<uint32_t, 4>;  // ascending, each once

  explicit Precedence(size_t count) : predecessors_(count), successors_(count) {}

  void Add(uint32_t before, uint32_t after);
  const Numbers& GetPredecessors(uint32_t number) const { return predecessors_[number]; }
  const Numbers& GetSuccessors(uint32_t number) const { return successors_[number]; }
  size_t size() const { return predecessors_.size(); }

  // Returns all nodes in an order in which each node comes after its predecessors. Before each
  // node, `choose` gets the number of nodes that could come next, and returns the position of the
  // one that is taken. Position 0 is the one that has been possible for the longest time. If the
  // graph has a cycle, its nodes and those that must come after it are missing in the result.
  std::vector<uint32_t> Sort(llvm::function_ref<size_t(size_t numReady)> choose) const;

 private:
  std::vector<Numbers> predecessors_, successors_;
};

// The flows of a function, and the order in which they must run: each flow comes after the flows
// whose results it reads. A flow can also read a result through a view, which is an operation
// between the flows that describes, for instance, a part of the result.
struct FlowGraph {
  explicit FlowGraph(mlir::func::FuncOp function);

  std::vector<mlir::Block*> flows;  // in the function's order, which also numbers them in `order`
  Precedence order;
};

// Reorders the blocks of a function so that the first flow of each pair comes before the second.
// Each block still comes after the blocks whose results it reads. A flow stays in the same `Block`
// object. Fails and reports an error on the function if there is no such order.
using BlockPair = std::pair<mlir::Block*, mlir::Block*>;
mlir::LogicalResult ReorderFlowBlocks(mlir::func::FuncOp function, llvm::ArrayRef<BlockPair> pairs);

}  // namespace quiren::zuna::V3_0
