#include "proprietary/backends/zuna/v3/passes/FlowGraph.h"

#include "proprietary/backends/zuna/v3/passes/FlowBlocks.h"

namespace quiren::zuna::V3_0 {

using mlir::Block;
using mlir::Operation;
using mlir::zuna::V3_0::DramBufferInterface;
using mlir::zuna::V3_0::MemoryKind;

void Precedence::Add(uint32_t before, uint32_t after) {
  const auto insert = [](Numbers& numbers, uint32_t number) {
    auto* const position = llvm::lower_bound(numbers, number);
    if (position == numbers.end() || *position != number) numbers.insert(position, number);
  };
  insert(predecessors_[after], before);
  insert(successors_[before], after);
}

std::vector<uint32_t> Precedence::Sort(llvm::function_ref<size_t(size_t)> choose) const {
  std::vector<uint32_t> sorted, ready;
  std::vector<uint32_t> numMissing(size());  // predecessors that aren't in `sorted` yet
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

FlowGraph::FlowGraph(mlir::func::FuncOp function)
    : flows(FindFlows(function)), order(flows.size()) {
  // For each operation of a plain block, the flows that make what it describes.
  llvm::DenseMap<Operation*, Precedence::Numbers> flowsBehindViews;
  llvm::DenseMap<Block*, uint32_t> numbers;
  for (uint32_t i = 0; i < flows.size(); ++i) numbers[flows[i]] = i;

  for (Block& block : function) {
    const auto flow = numbers.find(&block);
    const bool isFlow = flow != numbers.end();
    for (Operation& op : block) {
      // Find the flows that make the operands. Operands from the same flow don't matter.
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

mlir::LogicalResult ReorderFlowBlocks(mlir::func::FuncOp function,
                                      llvm::ArrayRef<BlockPair> pairs) {
  // Inputs and constants needn't wait for anything, so they go to the first block.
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
  CleanUpBlocks(function);

  // Each other operation of a plain block gets a block of its own, beside the terminator, so that
  // it can be moved by itself.
  for (Block& block : llvm::drop_begin(function)) {
    if (!GetFlow(block) && std::distance(block.begin(), block.end()) > 2) {
      SplitFlowBlock(*std::next(block.begin()));
    }
  }

  // The first and the last block stay where they are. Between them, a block comes after those whose
  // values it uses.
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

  // Prefer the block that has become ready last, since it uses what has just been made.
  const std::vector<uint32_t> sorted = order.Sort([](size_t numReady) { return numReady - 1; });
  if (sorted.size() != blocks.size()) {
    return function.emitError("flows wait for each other in a circle");
  }

  // Move the blocks, and let each terminator lead to the next one.
  Operation* lastTerminator = nullptr;
  for (uint32_t number : sorted) {
    Block* const block = blocks[number];
    if (lastTerminator) {
      lastTerminator->setSuccessor(block, lastTerminator->getNumSuccessors() - 1);
    }
    lastTerminator = block->getTerminator();
    auto& list = function.getBlocks();
    list.splice(list.end(), list, block->getIterator());
  }
  return mlir::success();
}

}  // namespace quiren::zuna::V3_0
