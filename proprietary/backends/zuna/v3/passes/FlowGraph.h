#pragma once

#include <mlir/Dialect/Func/IR/FuncOps.h>

#include <vector>

// Which blocks of a function must run before which.

namespace quiren::zuna::V3_0 {

// Things by number, each of which may have to wait for others.
class Precedence {
 public:
  using Numbers = llvm::SmallVector<uint32_t, 4>;  // ascending

  explicit Precedence(size_t count) : predecessors_(count), successors_(count) {}

  void Add(uint32_t before, uint32_t after);
  const Numbers& GetPredecessors(uint32_t number) const { return predecessors_[number]; }
  const Numbers& GetSuccessors(uint32_t number) const { return successors_[number]; }
  size_t size() const { return predecessors_.size(); }

  // All of them in an order that keeps to this. Of those that are ready `choose` picks one, by its
  // position among them; they come in the order in which they became ready. What waits for itself
  // is missing.
  std::vector<uint32_t> Sort(llvm::function_ref<size_t(size_t numReady)> choose) const;

 private:
  std::vector<Numbers> predecessors_, successors_;
};

// The flows of a function, in its order, and who reads what others make. Views that lie between
// them in plain blocks are looked through.
struct FlowGraph {
  explicit FlowGraph(mlir::func::FuncOp function);

  std::vector<mlir::Block*> flows;
  Precedence order;
};

// Puts the blocks of a function into an order in which each flow follows on those that it reads
// from, and the first of each of these pairs comes before the second. Fails, with an error on the
// function, when there is none. Flows keep their blocks.
using BlockPair = std::pair<mlir::Block*, mlir::Block*>;
mlir::LogicalResult ReorderFlowBlocks(mlir::func::FuncOp function, llvm::ArrayRef<BlockPair> pairs);

}  // namespace quiren::zuna::V3_0
