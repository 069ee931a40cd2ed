#pragma once

#include <vector>

#include "compiler/planner/PlannerGraphInfo.h"
#include "qir/passes/ExecutionHints.h"

namespace quiren::compiler {

// Layers of one target that run in one go.
struct Partition {
  const Target* target;
  int32_t order;  // 0 without predecessors, else one more than the last of them
};

struct Partitioning {
  std::vector<Partition> partitions;  // in the order in which they can run
  std::vector<uint32_t> partitionOf;  // for each layer of the graph
};

// Groups the layers into as few partitions as a walk through the graph, level by level, finds: a
// layer joins a partition of its target where that can't make two partitions wait for each other.
// With hints, only layers of one hint group come together.
Partitioning BuildPartitions(const PlannerGraphInfo& graph,
                             llvm::ArrayRef<const Target*> assignment,
                             const qir::ExecutionHintMap& hints);

}  // namespace quiren::compiler
