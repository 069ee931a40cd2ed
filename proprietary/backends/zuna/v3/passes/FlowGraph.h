#pragma once

#include <mlir/Dialect/Func/IR/FuncOps.h>

#include <vector>

// Which flows of a function must run before which others.

namespace quiren::zuna::V3_0 {

// A graph whose nodes are numbered from 0. An edge says that one node must come before another.
class Precedence {
 public:
  using Numbers = llvm::SmallVector<uint32_t, 4>;  // ascending, each once

  explicit Precedence(size_t count) : predecessors_(count), successors_(count) {}

  void Add(uint32_t before, uint32_t after);
  const Numbers& GetPredecessors(uint32_t number) const { return predecessors_[number]; }
  const Numbers& GetSuccessors(uint32_t number) const { return successors_[number]; }
  size_t size() const { return predecessors_.size(); }

  // Returns all nodes in an order in which each comes after its predecessors. Nodes whose
  // predecessors have all been placed are ready. `choose` gets the number of ready nodes and
  // returns the position of the one that comes next, where position 0 has been ready for the
  // longest time. Nodes that wait for a cycle are missing in the result.
  std::vector<uint32_t> Sort(llvm::function_ref<size_t(size_t numReady)> choose) const;

 private:
  std::vector<Numbers> predecessors_, successors_;
};

// The flows of a function. A flow comes after all flows whose results it reads, directly or through
// views in the plain blocks between them.
struct FlowGraph {
  explicit FlowGraph(mlir::func::FuncOp function);

  std::vector<mlir::Block*> flows;  // in the function's order, which also numbers them in `order`
  Precedence order;
};

// Reorders the blocks of a function so that each flow comes after the flows whose results it reads,
// and the first block of each pair before the second one. Flows keep their blocks. Fails and
// reports an error on the function if there is no such order.
using BlockPair = std::pair<mlir::Block*, mlir::Block*>;
mlir::LogicalResult ReorderFlowBlocks(mlir::func::FuncOp function, llvm::ArrayRef<BlockPair> pairs);

}  // namespace quiren::zuna::V3_0
