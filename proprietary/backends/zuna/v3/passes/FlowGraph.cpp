#include "proprietary/backends/zuna/v3/passes/FlowGraph.h"

#include "proprietary/backends/zuna/v3/passes/FlowBlocks.h"

namespace quiren::zuna::V3_0 {

using mlir::Block;
using mlir::Operation;
using mlir::zuna::V3_0::DramBufferInterface;
using mlir::zuna::V3_0::MemoryKind;

// Demands that the node `before` comes before the node `after`. Both lists of neighbours stay
// sorted, and have each node once.
void Precedence::Add(uint32_t before, uint32_t after) {
  const auto insert = [](Numbers& numbers, uint32_t number) {
    auto* const position = llvm::lower_bound(numbers, number);
    if (position == numbers.end() || *position != number) numbers.insert(position, number);
  };
  insert(predecessors_[after], before);
  insert(successors_[before], after);
}

// Puts all nodes into an order in which each comes after its predecessors. A node is ready when all
// its predecessors have been placed. `choose` gets the number of ready nodes, and returns the index
// of the one that comes next.
std::vector<uint32_t> Precedence::Sort(llvm::function_ref<size_t(size_t)> choose) const {
  std::vector<uint32_t> sorted, ready;
  // For each node, how many of its predecessors aren't in `sorted` yet.
  std::vector<uint32_t> numMissing(size());
  sorted.reserve(size());
  for (uint32_t i = 0; i < size(); ++i) {
    numMissing[i] = predecessors_[i].size();
    if (numMissing[i] == 0) ready.push_back(i);
  }
  while (!ready.empty()) {
    const auto chosen = ready.begin() + choose(ready.size());
    sorted.push_back(*chosen);
    ready.erase(chosen);
    for (uint32_t successor : successors_[sorted.back()]) {
      if (--numMissing[successor] == 0) ready.push_back(successor);
    }
  }
  return sorted;
}

static std::vector<Block*> FindFlows(mlir::func::FuncOp function) {
  std::vector<Block*> flows;
  for (Block& block : function) {
    if (GetFlow(block)) flows.push_back(&block);
  }
  return flows;
}

// Collects the flows of a function, and finds out which of them read the results of which others. A
// flow is a block whose operations run on ZUNA's engines. Between two flows, there can be other
// blocks, with views of the results.
FlowGraph::FlowGraph(mlir::func::FuncOp function)
    : flows(FindFlows(function)), order(flows.size()) {
  // The flows that compute the tensor which a view describes.
  llvm::DenseMap<Operation*, Precedence::Numbers> flowsBehindViews;
  llvm::DenseMap<Block*, uint32_t> numbers;
  for (uint32_t i = 0; i < flows.size(); ++i) numbers[flows[i]] = i;

  for (Block& block : function) {
    const auto flow = numbers.find(&block);
    const bool isFlow = flow != numbers.end();
    for (Operation& op : block) {
      // Find the flows that compute the operands. Operands from the same flow don't matter.
      Precedence::Numbers sources;
      for (mlir::Value operand : op.getOperands()) {
        Operation* const source = operand.getDefiningOp();
        if (!source || (source->getBlock() == &block && isFlow)) continue;
        const auto producer = numbers.find(source->getBlock());
        if (producer != numbers.end()) {
          sources.push_back(producer->second);
        } else {
          llvm::append_range(sources, flowsBehindViews[source]);
        }
      }
      if (sources.empty()) continue;

      // A flow must run after the flows whose results it reads. For a view, remember these flows,
      // because later operations read them through it.
      if (isFlow) {
        for (uint32_t source : sources) order.Add(source, flow->second);
      } else {
        llvm::sort(sources);
        sources.erase(std::unique(sources.begin(), sources.end()), sources.end());
        flowsBehindViews[&op] = std::move(sources);
      }
    }
  }
}

// Moves inputs and constants to the first block, since they depend on nothing.
static void MoveInputsAndConstantsToFront(mlir::func::FuncOp function) {
  Block& entry = function.front();
  for (Block& block : llvm::drop_begin(function)) {
    for (Operation& op : llvm::make_early_inc_range(block)) {
      auto buffer = mlir::dyn_cast<DramBufferInterface>(op);
      if (buffer && (buffer.getMemoryKind() == MemoryKind::kInput ||
                     buffer.getMemoryKind() == MemoryKind::kConstant)) {
        op.moveBefore(entry.getTerminator());
      }
    }
  }
}

// Gives each operation between flows a block of its own, with a terminator, so that it can be moved
// by itself. The first block stays as it is.
static void SeparateOperationsBetweenFlows(mlir::func::FuncOp function) {
  for (Block& block : llvm::drop_begin(function)) {
    const bool hasSeveralOperations = std::distance(block.begin(), block.end()) > 2;
    // The rest moves to a new block behind this one, which the loop visits next.
    if (!GetFlow(block) && hasSeveralOperations) SplitFlowBlock(*std::next(block.begin()));
  }
}

// Puts the blocks of a function into the order of `sorted`, which has their numbers in `blocks`.
// Lets the terminator of each block lead to the next one.
static void ArrangeBlocks(mlir::func::FuncOp function, llvm::ArrayRef<Block*> blocks,
                          llvm::ArrayRef<uint32_t> sorted) {
  Operation* lastTerminator = nullptr;
  for (uint32_t number : sorted) {
    Block* const block = blocks[number];
    if (lastTerminator) {
      lastTerminator->setSuccessor(block, lastTerminator->getNumSuccessors() - 1);
    }
    lastTerminator = block->getTerminator();

    // Move the block to the end of the function.
    auto& list = function.getBlocks();
    list.splice(list.end(), list, block->getIterator());
  }
}

// Reorders the blocks of a function so that the first block of each pair comes before the second
// one. Each block still comes after those that compute what it reads. Fails if that is impossible.
mlir::LogicalResult ReorderFlowBlocks(mlir::func::FuncOp function,
                                      llvm::ArrayRef<BlockPair> pairs) {
  // Arrange the operations so that each block can move by itself.
  MoveInputsAndConstantsToFront(function);
  CleanUpBlocks(function);
  SeparateOperationsBetweenFlows(function);

  // Collect which blocks must come before which others. The first and the last block stay where
  // they are.
  std::vector<Block*> blocks;
  llvm::DenseMap<Block*, uint32_t> numbers;
  for (Block& block : function) {
    numbers[&block] = blocks.size();
    blocks.push_back(&block);
  }
  Precedence order(blocks.size());
  const uint32_t last = blocks.size() - 1;
  for (uint32_t i = 0; i < last; ++i) {
    if (i > 0) order.Add(0, i);
    order.Add(i, last);
  }

  // Each block must come after those whose results it reads. The pairs add further demands.
  function.walk([&](Operation* op) {
    for (Operation* user : op->getUsers()) {
      if (user->getBlock() != op->getBlock()) {
        order.Add(numbers.lookup(op->getBlock()), numbers.lookup(user->getBlock()));
      }
    }
  });
  for (const auto& [before, after] : pairs) {
    order.Add(numbers.lookup(before), numbers.lookup(after));
  }

  // If several blocks could come next, take the one that has become possible last. It often uses
  // what has just been computed.
  const std::vector<uint32_t> sorted = order.Sort([](size_t numReady) { return numReady - 1; });
  if (sorted.size() != blocks.size()) {
    return function.emitError("flows wait for each other in a circle");
  }

  ArrangeBlocks(function, blocks, sorted);
  return mlir::success();
}

}  // namespace quiren::zuna::V3_0
