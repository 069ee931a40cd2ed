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

// Puts the nodes into an order in which each comes after its predecessors. A node is ready when all
// its predecessors have been placed, so the nodes of a cycle never are. `choose` gets the number of
// ready nodes, and returns the index of the one that comes next.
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

namespace {

// Finds the flows whose results an operation reads, directly or through views. Views are operations
// in the blocks between the flows. The number of a flow is its index in `flows`.
class SourceFinder {
 public:
  SourceFinder(mlir::func::FuncOp function, llvm::ArrayRef<Block*> flows) {
    for (uint32_t i = 0; i < flows.size(); ++i) numbers_[flows[i]] = i;
    for (Block& block : function) {
      if (!GetFlow(block)) AddViews(block);
    }
  }

  // Returns the numbers of the flows that compute the operands of `op`, unsorted and possibly
  // several times each. Leaves out the flow to which `op` itself belongs.
  Precedence::Numbers FindOtherFlows(Operation& op) {
    Precedence::Numbers sources;
    for (mlir::Value operand : op.getOperands()) {
      Operation* const producer = operand.getDefiningOp();
      if (!producer) continue;  // an argument of the function
      const auto flow = numbers_.find(producer->getBlock());
      if (flow == numbers_.end()) {
        llvm::append_range(sources, flowsBehindViews_[producer]);
      } else if (producer->getBlock() != op.getBlock()) {
        sources.push_back(flow->second);
      }
    }
    return sources;
  }

 private:
  // Remembers for each view in `block` which flows compute the data that the view reads. A view can
  // read the results of earlier views, so call AddViews for the blocks in their order in the
  // function.
  void AddViews(Block& block) {
    for (Operation& view : block) {
      Precedence::Numbers sources = FindOtherFlows(view);
      if (sources.empty()) continue;
      llvm::sort(sources);
      sources.erase(std::unique(sources.begin(), sources.end()), sources.end());
      flowsBehindViews_[&view] = std::move(sources);
    }
  }

  llvm::DenseMap<Block*, uint32_t> numbers_;  // of the flows
  llvm::DenseMap<Operation*, Precedence::Numbers> flowsBehindViews_;
};

}  // namespace

// Collects the flows of a function, which are the blocks with work for ZUNA's engines. Each must
// run after the flows whose results it reads.
FlowGraph::FlowGraph(mlir::func::FuncOp function)
    : flows(FindFlows(function)), order(flows.size()) {
  SourceFinder finder(function, flows);
  for (uint32_t reader = 0; reader < flows.size(); ++reader) {
    for (Operation& op : *flows[reader]) {
      for (uint32_t source : finder.FindOtherFlows(op)) order.Add(source, reader);
    }
  }
}

// Moves the inputs and constants of the network to the first block. There, they come before all
// operations that read them, in whatever order the other blocks run.
static void MoveInputsAndConstantsToFront(mlir::func::FuncOp function) {
  Block& entry = function.front();
  for (Block& block : llvm::drop_begin(function)) {
    for (Operation& op : llvm::make_early_inc_range(block)) {
      auto buffer = mlir::dyn_cast<DramBufferInterface>(op);
      if (!buffer) continue;
      const MemoryKind kind = buffer.getMemoryKind();
      if (kind == MemoryKind::kInput || kind == MemoryKind::kConstant) {
        op.moveBefore(entry.getTerminator());
      }
    }
  }
}

// Gives each operation between flows a block of its own, with a terminator, so that it can be moved
// by itself. The first block stays as it is.
static void SeparateOperationsBetweenFlows(mlir::func::FuncOp function) {
  for (Block& block : llvm::drop_begin(function)) {
    if (GetFlow(block)) continue;
    // Move one operation after the other to a new block, beginning with the last one. Then each
    // step only moves this operation and the terminator. There can be many thousands of operations.
    for (;;) {
      Operation* const last = block.getTerminator()->getPrevNode();
      if (!last || last == &block.front()) break;
      SplitFlowBlock(*last);
    }
  }
}

// Lets `target` run after `block`, by making it the last successor of the block's terminator. The
// terminator of a flow has two successors: first the block of the flow itself, and then the block
// that runs next.
static void SetBranchTarget(Block& block, Block& target) {
  Operation* const terminator = block.getTerminator();
  terminator->setSuccessor(&target, terminator->getNumSuccessors() - 1);
}

// Brings the blocks of a function into the order of `sorted`, which contains indices of `blocks`.
// The last block must stay the last one, since it has no branch to another block.
static void ArrangeBlocks(mlir::func::FuncOp function, llvm::ArrayRef<Block*> blocks,
                          llvm::ArrayRef<uint32_t> sorted) {
  Block* previous = nullptr;
  for (uint32_t index : sorted) {
    Block* const block = blocks[index];
    // Let the block run after the previous one.
    if (previous) SetBranchTarget(*previous, /*target=*/*block);
    previous = block;
    // The function also has a list of its blocks. Move each block to the end of this list, so that
    // the list gets the order of `sorted`.
    auto& list = function.getBlocks();
    list.splice(list.end(), list, block->getIterator());
  }
}

// Demands that the first and the last node stay where they are.
static void KeepFirstAndLast(Precedence& order) {
  const uint32_t last = order.size() - 1;
  for (uint32_t i = 0; i < last; ++i) {
    if (i > 0) order.Add(0, i);
    order.Add(i, last);
  }
}

// Returns which of the function's blocks must come before which others: the first of each pair
// before the second, and each block before those that read its results.
static Precedence FindPrecedence(mlir::func::FuncOp function, llvm::ArrayRef<Block*> blocks,
                                 llvm::ArrayRef<BlockPair> pairs) {
  llvm::DenseMap<Block*, uint32_t> numbers;
  for (uint32_t i = 0; i < blocks.size(); ++i) numbers[blocks[i]] = i;

  Precedence order(blocks.size());
  KeepFirstAndLast(order);  // the function begins and ends with the same blocks as before
  const auto demand = [&](Block* before, Block* after) {
    order.Add(numbers.lookup(before), numbers.lookup(after));
  };
  function.walk([&](Operation* op) {
    for (Operation* user : op->getUsers()) {
      if (user->getBlock() != op->getBlock()) demand(op->getBlock(), user->getBlock());
    }
  });
  for (const auto& [before, after] : pairs) demand(before, after);
  return order;
}

// Reorders the blocks of a function so that the first flow of each pair comes before the second.
// Each block still comes after those whose results it reads. Fails if there is no such order.
mlir::LogicalResult ReorderFlowBlocks(mlir::func::FuncOp function,
                                      llvm::ArrayRef<BlockPair> pairs) {
  MoveInputsAndConstantsToFront(function);
  CleanUpBlocks(function);  // removes the blocks that have no operations left
  // Flows are the blocks with work for the accelerator. The operations between them get blocks of
  // their own, so that each can move without the others.
  SeparateOperationsBetweenFlows(function);

  std::vector<Block*> blocks;
  for (Block& block : function) blocks.push_back(&block);
  const Precedence order = FindPrecedence(function, blocks, pairs);

  // Of the blocks that could come next, take the one that has become possible last. This tends to
  // keep a block close to the one whose results it reads.
  const auto chooseNewest = [](size_t numReady) { return numReady - 1; };
  const auto sorted = order.Sort(chooseNewest);
  if (sorted.size() != blocks.size()) {
    return function.emitError("flows wait for each other in a circle");
  }
  ArrangeBlocks(function, blocks, sorted);
  return mlir::success();
}

}  // namespace quiren::zuna::V3_0
